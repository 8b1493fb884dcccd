#include "Runtime/Shaders/Serialize/SerializedShader.h"

// Provisional: no shader is read or written yet.

void SerializedShader::ResolveNamesAndKeywords(LocalKeywordSpace&) {}

void SerializedShader::PrepareForWrite(const LocalKeywordSpace&) {}
