#pragma once

/// Whether render pipelines draw in batches. It changes on the main thread alone, between what a pipeline has drawn and
/// what it culls next.
bool IsSRPBatcherActive();

/// Call it after the scripts' setting, or the device, may have changed.
void UpdateSRPBatcherActivity();
