#pragma once

/// Serves plug-ins that were built for one of the eight versions before XRDisplayPluginSDK, or that only make textures.
void RegisterOlderXRDisplayInterfaces();
