# 64-bit ARM.
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(KAVORI_TRIPLE aarch64-linux-gnu)
set(KAVORI_DEBIAN_ARCHITECTURE arm64)
include(${CMAKE_CURRENT_LIST_DIR}/under_qemu.cmake)
