/// The address sanitizer asks each program for its defaults.
extern "C" const char* __asan_default_options() {
  // A check of the undefined-behaviour sanitizer ends the program with an illegal instruction, whose place is
  // told. Freed memory is kept from reuse, to catch who still uses it. So much is kept by default that tests
  // which read many files spend most of their time on new memory.
  return "handle_sigill=1:quarantine_size_mb=8";
}
