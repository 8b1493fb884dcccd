#pragma once

// Each of these binds the calls of one class.

void BindVFXEventAttributeCalls();
void BindVFXManagerCalls();
void BindVFXSpawnerCalls();
void BindVisualEffectAssetCalls();
void BindVisualEffectCalls();
