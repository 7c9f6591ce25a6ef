// What the sanitizers do in every program of a build that has them. A finding ends the program with
// status 99, which no program uses itself; the faults that the program handles are left to it.

extern "C" {
const char* __asan_default_options();
const char* __lsan_default_options();
const char* __ubsan_default_options();

const char* __asan_default_options() {
    return "exitcode=99:handle_segv=0:handle_sigbus=0:handle_sigfpe=0:handle_sigill=0:handle_abort=0:"
           "allocator_may_return_null=1:detect_stack_use_after_return=1:strict_string_checks=1:"
           "check_initialization_order=1:verify_asan_link_order=0";
}
const char* __lsan_default_options() {
    return "exitcode=99";
}
const char* __ubsan_default_options() {
    return "exitcode=99:halt_on_error=1:print_stacktrace=1";
}
}
