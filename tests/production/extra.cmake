# The resource manager, which its clients start by its name.
target_compile_definitions(test_production PRIVATE VADAZEV="${CMAKE_SOURCE_DIR}/standins/vadazev")

# The files of a site that uses everything.
target_compile_definitions(test_production PRIVATE SITE="${CMAKE_CURRENT_SOURCE_DIR}/production/site")
