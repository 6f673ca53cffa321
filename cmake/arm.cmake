# 32-bit ARM with NEON, by GCC unless Clang is named as the compiler. The tests run through qemu.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR arm)
if(NOT CMAKE_CXX_COMPILER)
    set(CMAKE_C_COMPILER arm-linux-gnueabihf-gcc)
    set(CMAKE_CXX_COMPILER arm-linux-gnueabihf-g++)
endif()
set(CMAKE_C_COMPILER_TARGET arm-linux-gnueabihf)
set(CMAKE_CXX_COMPILER_TARGET arm-linux-gnueabihf)
set(CMAKE_C_FLAGS_INIT "-march=armv7-a -mfpu=neon")
set(CMAKE_CXX_FLAGS_INIT "-march=armv7-a -mfpu=neon -Wno-psabi")

# The libraries of the target, Mesa and Java among them; unpacked on first use.
get_filename_component(kavori_checkout ${CMAKE_CURRENT_LIST_DIR} DIRECTORY)
execute_process(COMMAND ${kavori_checkout}/tools/arm-root COMMAND_ERROR_IS_FATAL ANY)
set(KAVORI_ARM_ROOT ${kavori_checkout}/build/arm-root)

set(CMAKE_CROSSCOMPILING_EMULATOR qemu-arm -L ${KAVORI_ARM_ROOT})
set(CMAKE_EXE_LINKER_FLAGS_INIT -Wl,-rpath-link,${KAVORI_ARM_ROOT}/usr/lib/arm-linux-gnueabihf)
set(CMAKE_FIND_ROOT_PATH ${KAVORI_ARM_ROOT})
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
