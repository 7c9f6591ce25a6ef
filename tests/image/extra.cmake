# Independent readers of the image formats.
target_compile_definitions(test_image PRIVATE PYTHON="${PYTHON}" READERS="${CMAKE_CURRENT_SOURCE_DIR}/image/storage/")
