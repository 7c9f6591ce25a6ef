# An independent server of request protocols.
target_compile_definitions(test_ipc PRIVATE PYTHON="${PYTHON}" PEER="${CMAKE_CURRENT_SOURCE_DIR}/ipc/peer.py")
