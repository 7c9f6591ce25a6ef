# The stand-ins of outside tools.
target_compile_definitions(test_formats PRIVATE STAND_INS="${CMAKE_SOURCE_DIR}/standins/tools")

# Where the template of the overviews' EPS files lies.
target_compile_definitions(test_formats PRIVATE EPS_TEMPLATES="${CMAKE_CURRENT_SOURCE_DIR}/formats")
