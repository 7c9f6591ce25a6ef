target_link_libraries(test_server PRIVATE machine emulated_board)
target_compile_definitions(test_server PRIVATE
  BOARD_SIMULATOR="$<TARGET_FILE:board_simulator>" SOURCES="${CMAKE_SOURCE_DIR}" PYTHON="${PYTHON}")
add_dependencies(test_server board_simulator)

# The server's ports are fixed: every test has a network of its own, where that is allowed.
set_target_properties(test_server PROPERTIES CROSSCOMPILING_EMULATOR ${CMAKE_CURRENT_SOURCE_DIR}/support/own-network)
