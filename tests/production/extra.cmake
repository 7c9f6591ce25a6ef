# The resource manager, which its clients start by its name.
target_compile_definitions(test_production PRIVATE VADAZEV="${CMAKE_SOURCE_DIR}/standins/vadazev")
