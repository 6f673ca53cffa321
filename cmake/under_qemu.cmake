# What arm.cmake and arm64.cmake share: built by GCC unless Clang is named as the compiler, and run through qemu.
set(CMAKE_SYSTEM_NAME Linux)
if(NOT CMAKE_CXX_COMPILER)
    set(CMAKE_C_COMPILER ${KAVORI_TRIPLE}-gcc)
    set(CMAKE_CXX_COMPILER ${KAVORI_TRIPLE}-g++)
endif()
set(CMAKE_C_COMPILER_TARGET ${KAVORI_TRIPLE})
set(CMAKE_CXX_COMPILER_TARGET ${KAVORI_TRIPLE})

# The libraries of the target, Mesa and Java among them; unpacked on first use.
get_filename_component(kavori_checkout ${CMAKE_CURRENT_LIST_DIR} DIRECTORY)
execute_process(COMMAND ${kavori_checkout}/tools/arm-root ${KAVORI_DEBIAN_ARCHITECTURE} COMMAND_ERROR_IS_FATAL ANY)
set(KAVORI_ARM_ROOT ${kavori_checkout}/build/${KAVORI_DEBIAN_ARCHITECTURE}-root)

set(CMAKE_CROSSCOMPILING_EMULATOR qemu-${CMAKE_SYSTEM_PROCESSOR} -L ${KAVORI_ARM_ROOT})
set(CMAKE_EXE_LINKER_FLAGS_INIT -Wl,-rpath-link,${KAVORI_ARM_ROOT}/usr/lib/${KAVORI_TRIPLE})
set(CMAKE_FIND_ROOT_PATH ${KAVORI_ARM_ROOT})
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
