#pragma once

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindFaceCalls();
void BindAtlasCalls();
