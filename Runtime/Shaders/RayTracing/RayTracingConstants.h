#pragma once

#include "Runtime/Shaders/Compute/ComputeConstants.h"
#include "Runtime/Shaders/RayTracing/RayTracingShaderData.h"

/// Writes `count` elements into a parameter of a constant buffer, as far as both have room for them. Numbers are
/// converted to what the parameter holds. Of an array of numbers, elements that are not given become 0; matrices only
/// go where there are whole ones.
void WriteRayTracingParam(const RayTracingShaderParam& param, ComputeValue::Type type, std::span<const uint32_t> words,
                          uint32_t count, std::span<uint8_t> buffer);
