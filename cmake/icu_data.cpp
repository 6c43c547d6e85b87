#include <unicode/udata.h>
#include <unicode/utypes.h>

#include <cstdint>

/// An empty table of contents in place of ICU's 30 MB of locales, calendars and character sets. Case and
/// character classes, all that the program uses, are part of ICU's code.
struct alignas(16) IcuData {
  std::uint16_t header_size;
  std::uint8_t magic[2];
  UDataInfo info;
  char padding[8];
  std::uint32_t count;
  std::uint32_t reserved;
};

extern "C" const IcuData U_ICUDATA_ENTRY_POINT = {32,
                                                  {0xDA, 0x27},
                                                  {sizeof(UDataInfo),
                                                   0,
                                                   U_IS_BIG_ENDIAN,
                                                   U_CHARSET_FAMILY,
                                                   U_SIZEOF_UCHAR,
                                                   0,
                                                   {'T', 'o', 'C', 'P'},
                                                   {1},
                                                   {0}},
                                                  {},
                                                  0,
                                                  0};
