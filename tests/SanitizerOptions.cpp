// How the sanitizers watch the tests, whoever starts them. ASAN_OPTIONS, UBSAN_OPTIONS and TSAN_OPTIONS can change that.
// They ask for it before they have started themselves, so that these functions can't be watched.
#define SANITIZER_ASKS \
    extern "C" __attribute__((visibility("default"), no_sanitize("address", "undefined", "thread"))) const char*

// Where a library's thread-local data begin 16 bytes into a page, the sanitizer takes what stands before them for their
// place and length (an old C library had them there), and the search for leaks crashes. Without intercept_tls_get_addr
// it finds these data through the C library's own lists.
SANITIZER_ASKS __asan_default_options() {
    return "detect_leaks=1:detect_stack_use_after_return=1:allocator_may_return_null=1:intercept_tls_get_addr=0";
}
SANITIZER_ASKS __ubsan_default_options() {
    return "print_stacktrace=1";
}
SANITIZER_ASKS __tsan_default_options() {
    return "halt_on_error=1:second_deadlock_stack=1:allocator_may_return_null=1";
}
