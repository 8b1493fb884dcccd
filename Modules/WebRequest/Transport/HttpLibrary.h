#pragma once

// Whoever uses curl keeps it alive. The last one to go cleans it up. Any thread.

void AcquireHttpLibrary();
void ReleaseHttpLibrary();
