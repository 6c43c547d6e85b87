#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <new>

#include "tarnvel/base/digest.h"
#include "tarnvel/release_verify.h"

// OpenSSL verifies. It signs with private keys of 32 bytes only, so that is done here, on its big numbers.
namespace tarnvel::release_verify {

namespace {

constexpr std::size_t SIZE = 32;  // bytes of a point or a scalar

const unsigned char* raw(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}

/// With our arguments OpenSSL's arithmetic fails for lack of memory only.
template <typename T>
T must(T result) {
  if (!result) throw std::bad_alloc();
  return result;
}

/// Not kept for the thread: MinGW destroys a `thread_local` after it has freed its memory.
std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> scratch() { return {must(BN_CTX_new()), BN_CTX_free}; }

/// A whole number that never changes once it is made.
using Number = std::shared_ptr<BIGNUM>;

Number own(BIGNUM* number) { return Number(must(number), BN_clear_free); }

Number decimal(const char* digits) {
  BIGNUM* number = nullptr;
  BN_dec2bn(&number, digits);
  return own(number);
}

Number little_endian(std::string_view bytes) {
  return own(BN_lebin2bn(raw(bytes), static_cast<int>(bytes.size()), nullptr));
}

std::string bytes_of(const Number& number) {
  std::string bytes(SIZE, '\0');
  BN_bn2lebinpad(number.get(), reinterpret_cast<unsigned char*>(bytes.data()), SIZE);
  return bytes;
}

/// Arithmetic modulo a prime.
struct Field {
  Number prime;

  Number add(const Number& a, const Number& b) const { return apply(BN_mod_add, a, b); }
  Number sub(const Number& a, const Number& b) const { return apply(BN_mod_sub, a, b); }
  Number mul(const Number& a, const Number& b) const { return apply(BN_mod_mul, a, b); }
  Number inverse(const Number& a) const {
    return own(BN_mod_inverse(nullptr, a.get(), prime.get(), scratch().get()));
  }

  Number apply(decltype(BN_mod_add) operation, const Number& a, const Number& b) const {
    Number result = own(BN_new());
    must(operation(result.get(), a.get(), b.get(), prime.get(), scratch().get()));
    return result;
  }
};

/// In extended coordinates.
struct Point {
  Number x, y, z, t;
};

struct Curve {
  const Number zero = decimal("0"), one = decimal("1");
  const Field p = {decimal("57896044618658097711785492504343953926634992332820282019728792003956564819949")};
  const Field l = {decimal("7237005577332262213973186563042994240857116359379907606001950938285454250989")};
  const Number d = p.mul(decimal("-121665"), p.inverse(decimal("121666")));
  const Number base_x =
      decimal("15112221349535400772501151409588531511454012693041857206046113283949847762202");
  const Number base_y = p.mul(decimal("4"), p.inverse(decimal("5")));

  Point add(const Point& u, const Point& v) const {
    const Number a = p.mul(p.sub(u.y, u.x), p.sub(v.y, v.x)), b = p.mul(p.add(u.y, u.x), p.add(v.y, v.x));
    const Number c = p.mul(p.mul(u.t, v.t), p.add(d, d)), z = p.mul(u.z, p.add(v.z, v.z));
    const Number e = p.sub(b, a), f = p.sub(z, c), g = p.add(z, c), h = p.add(b, a);
    return {p.mul(e, f), p.mul(g, h), p.mul(f, g), p.mul(e, h)};
  }

  /// The encoding of that multiple of the base point.
  std::string times_base(const Number& scalar) const {
    Point sum = {zero, one, one, zero}, power = {base_x, base_y, one, p.mul(base_x, base_y)};
    for (int bit = 0; bit < BN_num_bits(scalar.get()); ++bit, power = add(power, power)) {
      if (BN_is_bit_set(scalar.get(), bit)) sum = add(sum, power);
    }
    const Number scale = p.inverse(sum.z);
    std::string bytes = bytes_of(p.mul(sum.y, scale));
    if (BN_is_odd(p.mul(sum.x, scale).get())) bytes.back() |= '\x80';
    return bytes;
  }

  Number hashed(const std::string& bytes) const { return l.add(little_endian(sha512(bytes)), zero); }

  /// OpenSSL alone takes a y of p or more, and a sign on the two points whose x is 0.
  bool is_canonical(std::string point) const {
    const bool negative = point.back() & '\x80';
    point.back() &= '\x7F';
    const Number y = little_endian(point);
    return BN_cmp(y.get(), p.prime.get()) < 0 && !(negative && BN_is_one(p.mul(y, y).get()));
  }
};

const Curve& curve() {
  static const Curve edwards25519;
  return edwards25519;
}

Number secret_scalar(std::string_view private_key) {
  std::string bytes = sha512(private_key).substr(0, SIZE);
  bytes.front() &= '\xF8';
  bytes.back() &= '\x3F';
  bytes.back() |= '\x40';
  return little_endian(bytes);
}

}  // namespace

std::string public_key(std::string_view private_key) {
  return curve().times_base(secret_scalar(private_key));
}

std::string sign(std::string_view message, std::string_view private_key) {
  const Number nonce = curve().hashed(sha512(private_key).substr(SIZE).append(message));
  const std::string r = curve().times_base(nonce);
  const Number k = curve().hashed(r + public_key(private_key).append(message));
  return r + bytes_of(curve().l.add(nonce, curve().l.mul(k, secret_scalar(private_key))));
}

bool verify(std::string_view message, std::string_view signature, std::string_view public_key) {
  if (public_key.size() != SIZE || signature.size() != 2 * SIZE) return false;
  if (!curve().is_canonical(std::string(public_key))) return false;
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(public_key), SIZE), EVP_PKEY_free);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(must(EVP_MD_CTX_new()),
                                                                        EVP_MD_CTX_free);
  const bool holds =
      key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
      EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(message), message.size()) == 1;
  ERR_clear_error();  // else this thread's next TLS failure would be told as ours
  return holds;
}

}  // namespace tarnvel::release_verify
