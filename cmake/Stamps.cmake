# Writes the source file that says what was built, when and where: OUTPUT, PROGRAM, RELEASE, ARCHITECTURE
# and DIRECTORY come from the caller. The texts are read by src/base/process/Version.cpp.
cmake_host_system_information(RESULT host QUERY HOSTNAME)
string(TIMESTAMP now "%b %a %d %m %Y %H %M %S")
file(WRITE ${OUTPUT} "#include \"base/process/Version.h\"

const char* const Version_releaseStamp =
    R\"($Release: ${PROGRAM} \"${RELEASE}\" ${now} ${ARCHITECTURE} \"${host}:${DIRECTORY}\"$)\";
const char* const Version_buildStamp = \"$Build: ${now}$\";
")
