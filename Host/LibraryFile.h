#pragma once

namespace Host
{
/// Opens a library as dlopen does, but refuses one whose end is missing, as after an interrupted download. The loader
/// would accept it, and the process would crash on touching the missing part. When this returns null, `reason` says
/// why.
void* OpenLibrary(const char* path, int mode, const char** reason = nullptr);
} // namespace Host
