target_compile_definitions(test_screening PRIVATE OMBRISK="${CMAKE_SOURCE_DIR}/standins/ombrisk")
