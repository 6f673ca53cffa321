# Hands the shader texts and their keys to src/wdr2/glsl/texts.cpp, where the compiler enciphers them.
#
# A text's key is its key material XOR the mask. The library holds both, so they guard no secret: they only
# keep the texts out of a search for strings. Any 32 hex digits will do.
set(KAVORI_SHADER_MASK 7c1e95d34ab8026fe1593dc7a0864b2d CACHE STRING "Mask of the shader keys")
set(KAVORI_VERTEX_KEY 3fa2c8176d04e9b5528bf13ad67e90c4 CACHE STRING "Key material of vertex.glsl")
set(KAVORI_LUMA_KEY b9470e6cf28d31a5c47b1960de53a8f2 CACHE STRING "Key material of luma.glsl")
set(KAVORI_CHROMA_KEY 58d3e7029bc14f6a8e25b07d431cf9a6 CACHE STRING "Key material of chroma.glsl")
mark_as_advanced(KAVORI_SHADER_MASK KAVORI_VERTEX_KEY KAVORI_LUMA_KEY KAVORI_CHROMA_KEY)

function(kavori_write_shader_sources)
    set(glsl ${PROJECT_SOURCE_DIR}/src/wdr2/glsl)
    set(generated ${PROJECT_BINARY_DIR}/generated)
    set(header "// Written by cmake/shaders.cmake.\n#pragma once\n")

    foreach(key SHADER_MASK VERTEX_KEY LUMA_KEY CHROMA_KEY)
        string(LENGTH "${KAVORI_${key}}" digits)
        if(NOT digits EQUAL 32 OR NOT KAVORI_${key} MATCHES "^[0-9a-fA-F]+$")
            message(FATAL_ERROR "KAVORI_${key} must be 32 hex digits")
        endif()
        string(REGEX REPLACE ".." "0x\\0," bytes ${KAVORI_${key}})
        string(APPEND header "#define KAV_${key} {${bytes}}\n")
    endforeach()

    foreach(name Vertex Luma Chroma)
        string(TOLOWER ${name}.glsl file)
        file(READ ${glsl}/${file} text)
        string(APPEND header "consteval auto& plain${name}() { return R\"glsl(${text})glsl\"; }\n")
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${glsl}/${file})
    endforeach()

    file(CONFIGURE OUTPUT ${generated}/shader_sources.h CONTENT "@header@" @ONLY) # only when it has changed
    set_source_files_properties(${glsl}/texts.cpp PROPERTIES INCLUDE_DIRECTORIES ${generated})
endfunction()

kavori_write_shader_sources()
