#pragma once

namespace Host
{
/// Opens a library as dlopen does, but refuses one whose end is missing, as after a download that broke off: this
/// machine's loader would take it, and the process would die as soon as it touched what isn't there. When it returns
/// null, `reason` says why.
void* OpenLibrary(const char* path, int mode, const char** reason = nullptr);
} // namespace Host
