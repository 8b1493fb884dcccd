#pragma once

/// Through which scripts load and unload bundles, and assets from them.
void RegisterAssetBundleCalls();
