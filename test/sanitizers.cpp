// Gives findings of the sanitizers their own exit status, because 1 means a failed run.

#if defined(__SANITIZE_ADDRESS__)

extern "C" const char* __asan_default_options() {
    return "exitcode=99";
}

extern "C" const char* __ubsan_default_options() {
    return "exitcode=99";
}

#endif
