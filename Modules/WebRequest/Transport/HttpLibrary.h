#pragma once

// Everybody who uses curl keeps it alive with these. The last one cleans it up. Any thread may call them.

void AcquireHttpLibrary();
void ReleaseHttpLibrary();
