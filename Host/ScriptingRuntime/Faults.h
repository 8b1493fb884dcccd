#pragma once

namespace Scripting
{

/// From now on, a script that follows a null reference or divides by zero gets an exception instead of ending the
/// process. This holds for the code of the script library alone: anyone else's mistake still ends the process.
void ThrowOnFaults();

} // namespace Scripting
