# Stands in for the machine's password library.
add_library(fake_pam SHARED base/pam/FakePam.cc)
set_target_properties(fake_pam PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fake_pam
                                          OUTPUT_NAME pam SUFFIX .so.0)
add_dependencies(test_base fake_pam)
target_compile_definitions(test_base PRIVATE FAKE_PAM="${CMAKE_BINARY_DIR}/fake_pam")
target_compile_options(fake_pam PRIVATE -fno-sanitize=all) # like the machine's own
