#pragma once

#include <string>

/// The functions of the process by their addresses, for stack traces.
namespace Host
{
/// Fills the buffer with return addresses of the calling thread, the innermost first: the first lies in the function
/// that calls this one. Returns how many there are.
int CaptureBacktrace(void** frames, int capacity);

/// The name of the function that holds an address, as the compiler wrote it: the same pointer for each address in it,
/// good as long as the process lives. Null for an address in no known function. A return address may lie behind its
/// function's end: ask for the byte before it.
///
/// Functions that a library keeps to itself have names too, unless it was stripped. The first question about a library
/// takes milliseconds. Any thread may ask.
const char* FindFunctionName(const void* address);

/// "_ZN3Foo3BarEi" becomes "Foo::Bar(int)". Anything that is no such name stays as it is.
std::string DemangleFunctionName(const char* name);
} // namespace Host
