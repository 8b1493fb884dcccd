#pragma once

#include <cstdint>

class LocalKeywordSpace;
struct SerializedProgramParameters;
struct SerializedSubProgram;

// The records in a shader's program blob: the code of a compiled variant with its keywords and vertex channels, and
// what parameters it takes. In most shaders these are records of their own. All read untrusted bytes; what they have
// read before something was wrong stays in the result.

/// False when the bytes are no such record.
bool ReadGpuProgramHeader(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                          SerializedSubProgram& out);
/// With the parameters, which follow in the same record.
bool ReadGpuProgramData(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                        SerializedSubProgram& out);
/// From a record that has nothing else. Adds to those that there are.
bool ReadGpuProgramParameters(const uint8_t* begin, const uint8_t* end, SerializedProgramParameters& out);

/// Before the rest is read: for which kind of device the code is. 0 when the bytes are no such record.
uint32_t GetGpuProgramDataType(const uint8_t* begin, const uint8_t* end);
