// A sanitizer's finding must not look like a failed run, whose exit status is 1.

#if defined(__SANITIZE_ADDRESS__)

extern "C" const char* __asan_default_options() {
    return "exitcode=99";
}

extern "C" const char* __ubsan_default_options() {
    return "exitcode=99";
}

#endif
