# The bridge to Java goes into the library wherever there is a jni.h: in Android's kit, or beside a Java
# compiler, whose header serves for other processors too. Leaves the target kavori_bridge, and with a compiler
# kavori_jar.
option(KAVORI_REQUIRE_BRIDGE "Fail where the bridge to Java cannot be built" OFF)

set(jni_folders)
if(NOT ANDROID)
    find_program(Java_JAVAC_EXECUTABLE javac HINTS ENV JAVA_HOME PATH_SUFFIXES bin)
    if(Java_JAVAC_EXECUTABLE)
        file(REAL_PATH ${Java_JAVAC_EXECUTABLE} javac)
        get_filename_component(KAVORI_JDK ${javac}/../.. ABSOLUTE)
        set(jni_folders ${KAVORI_JDK}/include ${KAVORI_JDK}/include/linux)
    endif()
    if(NOT EXISTS ${KAVORI_JDK}/include/jni.h)
        if(KAVORI_REQUIRE_BRIDGE)
            message(FATAL_ERROR "The bridge to Java needs a JDK, and none was found")
        endif()
        message(STATUS "No JDK: the library is built without the bridge to Java")
        return()
    endif()
endif()

file(GLOB sources CONFIGURE_DEPENDS src/jni/*.cpp)
if(ANDROID)
    list(FILTER sources EXCLUDE REGEX "android_desktop\\.cpp$")
endif()
add_library(kavori_bridge OBJECT ${sources})
target_include_directories(kavori_bridge PUBLIC include src)
target_include_directories(kavori_bridge SYSTEM PUBLIC ${jni_folders})
target_compile_options(kavori_bridge PRIVATE -fno-exceptions -fno-rtti -fvisibility=hidden -Werror=return-type)
target_link_libraries(kavori_bridge PUBLIC Threads::Threads)
target_link_libraries(kavori PRIVATE kavori_bridge)

if(ANDROID)
    # The application compiles java/kavori/ with its own sources.
    target_link_libraries(kavori PRIVATE log jnigraphics)
elseif(PROJECT_IS_TOP_LEVEL)
    # Makes <name>.jar, beside the library, and the target <name>_jar.
    #   kavori_jar(<name> SOURCES <file>... [USES <name>...] [FLAGS <flag of javac>...])
    function(kavori_jar name)
        cmake_parse_arguments(ARG "" "" "SOURCES;USES;FLAGS" ${ARGN})
        set(jar ${PROJECT_BINARY_DIR}/${name}.jar)
        set(classes ${PROJECT_BINARY_DIR}/classes/${name})
        list(TRANSFORM ARG_USES REPLACE ".+" "${PROJECT_BINARY_DIR}/\\0.jar" OUTPUT_VARIABLE used)
        list(JOIN used : class_path)
        add_custom_command(OUTPUT ${jar}
            COMMAND ${CMAKE_COMMAND} -E rm -rf ${classes}
            COMMAND ${KAVORI_JDK}/bin/javac -encoding UTF-8 -Xlint:all,-options,-path ${ARG_FLAGS}
                -cp ${classes}:${class_path} -d ${classes} ${ARG_SOURCES}
            COMMAND ${KAVORI_JDK}/bin/jar cf ${jar} -C ${classes} .
            DEPENDS ${ARG_SOURCES} ${used}
            WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
        add_custom_target(${name}_jar ALL DEPENDS ${jar})
        foreach(other ${ARG_USES})
            add_dependencies(${name}_jar ${other}_jar)
        endforeach()
    endfunction()

    # In the language of Android's oldest tools. The header tells the natives' symbols and types to the tests.
    kavori_jar(kavori SOURCES java/kavori/KavoriZelvan3.java FLAGS --release 8 -h ${PROJECT_BINARY_DIR}/classes)
endif()
