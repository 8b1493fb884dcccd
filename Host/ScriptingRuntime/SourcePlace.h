#pragma once

#include <string>

namespace Scripting
{

/// Returns the line of the scripts' own sources that this thread has reached, such as "Samples/Marble/Marble.cpp:34".
/// It is empty if the library was built without such information.
std::string FindSourcePlace();

} // namespace Scripting
