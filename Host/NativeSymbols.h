#pragma once

#include <string>

/// The functions of the process by their addresses, for stack traces.
namespace Host
{
/// Fills the buffer with the return addresses of the calling thread, the innermost first: it lies in the function that
/// calls this one. Returns how many there are.
int CaptureBacktrace(void** frames, int capacity);

/// The mangled name of the function that contains an address, or null if it isn't known. All addresses in a function
/// give the same pointer, which stays valid as long as the process lives. A return address may lie just behind the end
/// of its function: ask for the byte before it.
///
/// Functions that a library doesn't export have names too, unless it was stripped. The first question about a library
/// takes milliseconds. Any thread may ask.
const char* FindFunctionName(const void* address);

/// Writes a line about each call of a backtrace, at most 256: its library, its place there, which addr2line takes, and
/// the mangled name of its function. Signal handlers may call it: it asks for no memory, and searches the libraries'
/// files.
///
///     /games/Lantern.app/Contents/Frameworks/QuarnPlayer.dylib(+0x1b5f981) _ZN4Host7RunLoop7RunPassEv
void WriteBacktrace(int descriptor, void* const* frames, int count);

/// "_ZN3Foo3BarEi" becomes "Foo::Bar(int)". A text that is no mangled name stays as it is.
std::string DemangleFunctionName(const char* name);
} // namespace Host
