#pragma once

namespace Host
{
/// As dlopen does, save that a library whose end is missing is refused, as after a download that broke off: this
/// machine's loader would take it, and the process would die as soon as it touched what isn't there. When it returns
/// null, `reason` says why.
void* OpenLibrary(const char* path, int mode, const char** reason = nullptr);
} // namespace Host
