#pragma once

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/GfxDevice/InstancedAttributeLayout.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Instancing/InstancingLayout.h"

#include <span>

class InstanceProbeRecord;

// These write the properties of `count` instances, beginning with `first`, into the constant buffers of a draw. They
// differ in where the values come from. All take what an instance lacks from the material, or else write zeros:
//
//     FillInstanceProperties(layout.GetAttributes(), blocks, first, count, material, instances);
//
// There is a block for each stream of the layout, with room for all of the instances; the one of `first` comes first.
// Without a block, the properties of a stream are left out. A property that can't be written stays as it is, with a
// warning in the log. Any thread may call them, while nobody changes what they read.

/// Instances that are render nodes.
struct InstanceList
{
    const RenderNodeQueue* nodes; ///< to which the items refer
    const RenderItem* items;
    const Vector4f* vectors = nullptr; ///< so many for each item as the layout says
    InstancingLayout::VectorsPerInstance vectorsPerInstance = {};
    uint32_t previousMatrixFrame = RendererData::kNeverUpdated; ///< nodes that moved in this one have been elsewhere
    uint32_t splitGroups = 0; ///< groups of the engine's properties that are written one by one, by their first
    /// The materials of the items, one for each. They have one layout, and differ at most in what instances have of
    /// their own. Null: all have the draw's.
    const SharedMaterialData* const* materials = nullptr;
};
void FillInstanceProperties(const InstancedAttributeLayout& layout, uint8_t* const* blocks, uint32_t first,
                            uint32_t count, const ShaderPropertySheet& material, const InstanceList& instances);

/// Instances that scripts draw: their values are elements of the arrays in the draw's sheet.
void FillInstancePropertiesFromSheetArrays(const InstancedAttributeLayout& layout, uint8_t* const* blocks,
                                           uint32_t first, uint32_t count, const ShaderPropertySheet& material,
                                           const InstanceProbeRecord& draw);

/// Instances that follow each other in several arrays of matrices, as the terrain has them. Those behind the last stand
/// in the origin, in the dark.
struct InstanceMatrixRun
{
    const Matrix4x4f* matrices;
    uint32_t count;
};
struct InstanceLightProbe
{
    Vector4f vectors[7]; ///< "quarn_SHAr" to "quarn_SHC"
};
struct InstanceRunData
{
    std::span<const InstanceMatrixRun> matrixRuns;
    std::span<const InstanceMatrixRun> previousMatrixRuns = {};
    std::span<const InstanceLightProbe> lightProbes = {}; ///< one for each of the first matrix runs
    uint32_t renderingLayer = 0;
    uint32_t splitGroups = 1 << kInstancedSpriteFlip | 1 << kInstancedLightmapST;
};
/// The runs begin with the first instance that is written.
void FillInstancePropertiesFromRuns(const InstancedAttributeLayout& layout, uint8_t* const* blocks, uint32_t count,
                                    const ShaderPropertySheet& material, const InstanceRunData& runs);

/// Instances that have a single property, whose values lie next to each other as in a sheet.
struct InstancePropertyArray
{
    FastPropertyName name;
    ShaderPropertyType type;
    const void* values; ///< of all instances
    uint32_t count;
    uint32_t splitGroups = 1 << kInstancedSpriteFlip | 1 << kInstancedSHAr | 1 << kInstancedSHBr |
                           1 << kInstancedLightmapST | 1 << kInstancedObjectToWorld;
};
void FillInstancePropertiesFromArray(const InstancedAttributeLayout& layout, uint8_t* const* blocks, uint32_t first,
                                     uint32_t count, const ShaderPropertySheet& material,
                                     const InstancePropertyArray& array);
