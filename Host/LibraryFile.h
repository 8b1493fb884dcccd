#pragma once

namespace Host
{
/// Whether the end of a library is missing, as after a download that broke off. This machine's loader would take it all
/// the same, and the process would die as soon as it touched what isn't there. Anything else is left to the loader.
bool IsLibraryCutShort(const char* path);
} // namespace Host
