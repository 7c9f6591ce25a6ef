# An independent server of request protocols.
target_compile_definitions(test_ipc PRIVATE PYTHON="${PYTHON}" PEER="${CMAKE_CURRENT_SOURCE_DIR}/ipc/peer.py")

# The resource manager, which its clients start by its name.
target_compile_definitions(test_ipc PRIVATE VADAZEV="${CMAKE_SOURCE_DIR}/standins/vadazev")
