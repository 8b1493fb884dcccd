#pragma once

// What scripts call, by class.

void BindVFXEventAttributeCalls();
void BindVFXManagerCalls();
void BindVFXSpawnerCalls();
void BindVisualEffectAssetCalls();
void BindVisualEffectCalls();
