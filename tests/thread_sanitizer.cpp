// The thread sanitizer's settings. They are linked into every program of such a build, because the tests start programs
// with an environment of their own and do not read their logs. The build:
//
//   cmake -S . -B build-threads -G Ninja -DCMAKE_CXX_FLAGS="-fsanitize=thread -Wno-tsan"
//   cmake build-threads -DCMAKE_EXE_LINKER_FLAGS=$PWD/tests/thread_sanitizer.cpp
//   ninja -C build-threads && ctest --test-dir build-threads --output-on-failure -j 4

// A race ends its program, so that the test fails. The report is in /tmp/tavro-race.<process id>.
extern "C" const char* __tsan_default_options() { return "halt_on_error=1 log_path=/tmp/tavro-race"; }

// The sanitizer cannot see the atomic operations of libraries that were built without it: the count of an exception's
// owners, the guard of the logger's first use, and GLib's locks, which also order the work that is posted to the main
// thread. Nor does it know the lock within an atomic shared pointer of GCC 12 for one.
extern "C" const char* __tsan_default_suppressions() {
    return "race:std::__exception_ptr::exception_ptr::_M_release\n"
           "race:std::_Sp_atomic\n"
           "race:spdlog::details::registry::registry\n"
           "race:libglib-2.0.so\n"
           "race:libgobject-2.0.so\n"
           "race:libgio-2.0.so\n"
           "race:libfontconfig.so\n"
           "race:libwebkit2gtk-4.1.so\n"
           "race:libjavascriptcoregtk-4.1.so\n";
}
