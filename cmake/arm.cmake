# 32-bit ARM with NEON.
set(CMAKE_SYSTEM_PROCESSOR arm)
set(KAVORI_TRIPLE arm-linux-gnueabihf)
set(KAVORI_DEBIAN_ARCHITECTURE armhf)
set(CMAKE_C_FLAGS_INIT "-march=armv7-a -mfpu=neon")
set(CMAKE_CXX_FLAGS_INIT "-march=armv7-a -mfpu=neon -Wno-psabi")
include(${CMAKE_CURRENT_LIST_DIR}/under_qemu.cmake)
