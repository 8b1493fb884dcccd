#pragma once

#include <string>

namespace Scripting
{

/// The line of the scripts' own sources that this thread has come to, as in "Samples/Marble/Marble.cpp:34". Empty when
/// the library was built without such information.
std::string FindSourcePlace();

} // namespace Scripting
