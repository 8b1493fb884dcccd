#pragma once

#include <cstdint>

class LocalKeywordSpace;
struct SerializedProgramParameters;
struct SerializedSubProgram;

// The records in a shader's program blob: the code of a compiled variant with its keywords and vertex channels, and
// what parameters it takes. In most shaders these are records of their own. All read untrusted bytes; what they have
// read before something was wrong stays in the result.

/// Returns false when the bytes are no such record.
bool ReadGpuProgramHeader(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                          SerializedSubProgram& out);
/// Also reads the parameters, which follow in the same record.
bool ReadGpuProgramData(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                        SerializedSubProgram& out);
/// Reads a record that holds nothing but parameters. They join those that there are.
bool ReadGpuProgramParameters(const uint8_t* begin, const uint8_t* end, SerializedProgramParameters& out);

/// Tells for which kind of device the code is, before the rest is read. Returns 0 when the bytes are no such record.
uint32_t GetGpuProgramDataType(const uint8_t* begin, const uint8_t* end);
