#pragma once

// What scripts call, by class.

void BindVFXEventAttributeCalls();
void BindVFXManagerCalls();
void BindVisualEffectAssetCalls();
void BindVisualEffectCalls();
