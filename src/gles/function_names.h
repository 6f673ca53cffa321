// The entry points of OpenGL ES 3.0, in the order of their slots.
#pragma once

// clang-format off
#define KAV_GLES_2_FUNCTIONS(X) \
    X(glActiveTexture) X(glAttachShader) X(glBindAttribLocation) X(glBindBuffer) X(glBindFramebuffer) \
    X(glBindRenderbuffer) X(glBindTexture) X(glBlendColor) X(glBlendEquation) X(glBlendEquationSeparate) \
    X(glBlendFunc) X(glBlendFuncSeparate) X(glBufferData) X(glBufferSubData) X(glCheckFramebufferStatus) \
    X(glClear) X(glClearColor) X(glClearDepthf) X(glClearStencil) X(glColorMask) X(glCompileShader) \
    X(glCompressedTexImage2D) X(glCompressedTexSubImage2D) X(glCopyTexImage2D) X(glCopyTexSubImage2D) \
    X(glCreateProgram) X(glCreateShader) X(glCullFace) X(glDeleteBuffers) X(glDeleteFramebuffers) \
    X(glDeleteProgram) X(glDeleteRenderbuffers) X(glDeleteShader) X(glDeleteTextures) X(glDepthFunc) \
    X(glDepthMask) X(glDepthRangef) X(glDetachShader) X(glDisable) X(glDisableVertexAttribArray) \
    X(glDrawArrays) X(glDrawElements) X(glEnable) X(glEnableVertexAttribArray) X(glFinish) X(glFlush) \
    X(glFramebufferRenderbuffer) X(glFramebufferTexture2D) X(glFrontFace) X(glGenBuffers) \
    X(glGenerateMipmap) X(glGenFramebuffers) X(glGenRenderbuffers) X(glGenTextures) X(glGetActiveAttrib) \
    X(glGetActiveUniform) X(glGetAttachedShaders) X(glGetAttribLocation) X(glGetBooleanv) \
    X(glGetBufferParameteriv) X(glGetError) X(glGetFloatv) X(glGetFramebufferAttachmentParameteriv) \
    X(glGetIntegerv) X(glGetProgramiv) X(glGetProgramInfoLog) X(glGetRenderbufferParameteriv) \
    X(glGetShaderiv) X(glGetShaderInfoLog) X(glGetShaderPrecisionFormat) X(glGetShaderSource) X(glGetString) \
    X(glGetTexParameterfv) X(glGetTexParameteriv) X(glGetUniformfv) X(glGetUniformiv) \
    X(glGetUniformLocation) X(glGetVertexAttribfv) X(glGetVertexAttribiv) X(glGetVertexAttribPointerv) \
    X(glHint) X(glIsBuffer) X(glIsEnabled) X(glIsFramebuffer) X(glIsProgram) X(glIsRenderbuffer) \
    X(glIsShader) X(glIsTexture) X(glLineWidth) X(glLinkProgram) X(glPixelStorei) X(glPolygonOffset) \
    X(glReadPixels) X(glReleaseShaderCompiler) X(glRenderbufferStorage) X(glSampleCoverage) X(glScissor) \
    X(glShaderBinary) X(glShaderSource) X(glStencilFunc) X(glStencilFuncSeparate) X(glStencilMask) \
    X(glStencilMaskSeparate) X(glStencilOp) X(glStencilOpSeparate) X(glTexImage2D) X(glTexParameterf) \
    X(glTexParameterfv) X(glTexParameteri) X(glTexParameteriv) X(glTexSubImage2D) X(glUniform1f) \
    X(glUniform1fv) X(glUniform1i) X(glUniform1iv) X(glUniform2f) X(glUniform2fv) X(glUniform2i) \
    X(glUniform2iv) X(glUniform3f) X(glUniform3fv) X(glUniform3i) X(glUniform3iv) X(glUniform4f) \
    X(glUniform4fv) X(glUniform4i) X(glUniform4iv) X(glUniformMatrix2fv) X(glUniformMatrix3fv) \
    X(glUniformMatrix4fv) X(glUseProgram) X(glValidateProgram) X(glVertexAttrib1f) X(glVertexAttrib1fv) \
    X(glVertexAttrib2f) X(glVertexAttrib2fv) X(glVertexAttrib3f) X(glVertexAttrib3fv) X(glVertexAttrib4f) \
    X(glVertexAttrib4fv) X(glVertexAttribPointer) X(glViewport)

// The 104 names that ES 3.0 adds to the 142 above. KAV_GLES_FUNCTIONS appends them, so
// glReadBuffer takes slot 142, counted from 0. The same list declares the members of
// GlesFunctionTable and fills its initialiser, which has no member names: the shared order is what
// puts each stub into its own slot. A name inserted in the middle moves the slots after it, and a
// changed number of names fails the static_assert on 246 in functions.cpp. Names must be declared
// by GLES3/gl3.h, as the slots take their types from there. No commas stand between the entries; X
// brings its own separators.
#define KAV_GLES_3_FUNCTIONS(X) \
    X(glReadBuffer) X(glDrawRangeElements) X(glTexImage3D) X(glTexSubImage3D) X(glCopyTexSubImage3D) \
    X(glCompressedTexImage3D) X(glCompressedTexSubImage3D) X(glGenQueries) X(glDeleteQueries) X(glIsQuery) \
    X(glBeginQuery) X(glEndQuery) X(glGetQueryiv) X(glGetQueryObjectuiv) X(glUnmapBuffer) \
    X(glGetBufferPointerv) X(glDrawBuffers) X(glUniformMatrix2x3fv) X(glUniformMatrix3x2fv) \
    X(glUniformMatrix2x4fv) X(glUniformMatrix4x2fv) X(glUniformMatrix3x4fv) X(glUniformMatrix4x3fv) \
    X(glBlitFramebuffer) X(glRenderbufferStorageMultisample) X(glFramebufferTextureLayer) \
    X(glMapBufferRange) X(glFlushMappedBufferRange) X(glBindVertexArray) X(glDeleteVertexArrays) \
    X(glGenVertexArrays) X(glIsVertexArray) X(glGetIntegeri_v) X(glBeginTransformFeedback) \
    X(glEndTransformFeedback) X(glBindBufferRange) X(glBindBufferBase) X(glTransformFeedbackVaryings) \
    X(glGetTransformFeedbackVarying) X(glVertexAttribIPointer) X(glGetVertexAttribIiv) \
    X(glGetVertexAttribIuiv) X(glVertexAttribI4i) X(glVertexAttribI4ui) X(glVertexAttribI4iv) \
    X(glVertexAttribI4uiv) X(glGetUniformuiv) X(glGetFragDataLocation) X(glUniform1ui) X(glUniform2ui) \
    X(glUniform3ui) X(glUniform4ui) X(glUniform1uiv) X(glUniform2uiv) X(glUniform3uiv) X(glUniform4uiv) \
    X(glClearBufferiv) X(glClearBufferuiv) X(glClearBufferfv) X(glClearBufferfi) X(glGetStringi) \
    X(glCopyBufferSubData) X(glGetUniformIndices) X(glGetActiveUniformsiv) X(glGetUniformBlockIndex) \
    X(glGetActiveUniformBlockiv) X(glGetActiveUniformBlockName) X(glUniformBlockBinding) \
    X(glDrawArraysInstanced) X(glDrawElementsInstanced) X(glFenceSync) X(glIsSync) X(glDeleteSync) \
    X(glClientWaitSync) X(glWaitSync) X(glGetInteger64v) X(glGetSynciv) X(glGetInteger64i_v) \
    X(glGetBufferParameteri64v) X(glGenSamplers) X(glDeleteSamplers) X(glIsSampler) X(glBindSampler) \
    X(glSamplerParameteri) X(glSamplerParameteriv) X(glSamplerParameterf) X(glSamplerParameterfv) \
    X(glGetSamplerParameteriv) X(glGetSamplerParameterfv) X(glVertexAttribDivisor) \
    X(glBindTransformFeedback) X(glDeleteTransformFeedbacks) X(glGenTransformFeedbacks) \
    X(glIsTransformFeedback) X(glPauseTransformFeedback) X(glResumeTransformFeedback) X(glGetProgramBinary) \
    X(glProgramBinary) X(glProgramParameteri) X(glInvalidateFramebuffer) X(glInvalidateSubFramebuffer) \
    X(glTexStorage2D) X(glTexStorage3D) X(glGetInternalformativ)
// clang-format on

#define KAV_GLES_FUNCTIONS(X) KAV_GLES_2_FUNCTIONS(X) KAV_GLES_3_FUNCTIONS(X)
