#include "server/TarvBoxServer.h"

int main(int argc, char** argv) {
    TarvBoxServer_Main(argc, argv);
}
