/*
 * Lists the serialized fields that renderers have in common, with default values and flags, so
 * that tests can build stored renderers and compare layouts. The order of the list is the order of
 * the data, so a field moved here no longer matches what the renderer reads.
 */
#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

/// What every renderer stores behind its game object.
inline std::vector<GameData::Field> RendererFields(const std::vector<GameData::ObjectRef>& materials = {{}})
{
    using namespace GameData;
    // Ten fields of one byte come first, and Align() closes the run before the 32-bit mask. By
    // default the material list holds one empty reference, not none.
    return {Bool("m_Enabled", true, 1),
            UInt8("m_CastShadows", 1),
            UInt8("m_ReceiveShadows", 1, 0x100),
            UInt8("m_DynamicOccludee", 1, 0x100),
            UInt8("m_StaticShadowCaster", 0, 0x800100),
            UInt8("m_MotionVectors", 1),
            UInt8("m_LightProbeUsage", 1),
            UInt8("m_ReflectionProbeUsage", 1),
            UInt8("m_RayTracingMode", 0),
            UInt8("m_RayTraceProcedural", 0, 0x100).Align(),
            UInt("m_RenderingLayerMask", 1),
            Int("m_RendererPriority", 0),
            UInt16("m_LightmapIndex", 0xFFFF, 0x800001),
            UInt16("m_LightmapIndexDynamic", 0xFFFF, 0x800001),
            Vector4("m_LightmapTilingOffset", {1, 1, 0, 0}, 0x800001),
            Vector4("m_LightmapTilingOffsetDynamic", {1, 1, 0, 0}, 0x800001),
            References("m_Materials", "Material", materials, 0x20),
            Struct("m_StaticBatchInfo", "StaticBatchInfo", {UInt16("firstSubMesh", 0), UInt16("subMeshCount", 0)}, 1),
            Reference("m_StaticBatchRoot", "Transform", {}, 1),
            Reference("m_ProbeAnchor", "Transform", {}),
            Reference("m_LightProbeVolumeOverride", "GameObject", {}).Align(),
            Int("m_SortingLayerID", 0, 0x800001),
            SInt16("m_SortingLayer", 0, 1),
            SInt16("m_SortingOrder", 0, 1).Align()};
}
