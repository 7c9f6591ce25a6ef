# The stand-ins of outside tools.
target_compile_definitions(test_formats PRIVATE STAND_INS="${CMAKE_SOURCE_DIR}/standins/tools")
