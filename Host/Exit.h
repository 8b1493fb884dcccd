#pragma once

namespace Host
{
/// Ends the process. While the player starts, exit() alone would run the clean-up of a graphics driver that another
/// thread still loads.
[[noreturn]] void Exit(int code);
} // namespace Host
