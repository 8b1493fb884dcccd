#pragma once

/// Binds the calls by which scripts load and unload bundles, and assets from them.
void RegisterAssetBundleCalls();
