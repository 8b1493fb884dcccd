#pragma once

#include "Runtime/GfxDevice/GpuProgramParameters.h"

class Shader;
struct SerializedProgramParameters;

/// Works out where each shader property goes when a variant is drawn with, from its own stored parameters and from
/// those that all variants of its program have in common. Also makes the constant buffers known to the device.
///
/// Returns null when the device cannot have so many, or when the data are broken. Any thread.
GpuProgramParameters* CreateProgramParameters(const SerializedProgramParameters& own,
                                              const SerializedProgramParameters& common, const Shader& owner,
                                              UsedPropertyList& usedProperties);
