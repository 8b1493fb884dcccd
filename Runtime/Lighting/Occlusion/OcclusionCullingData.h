#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"

class OcclusionData;

/// The objects in baked data that belong to one scene.
struct OcclusionScene
{
    static const char* GetTypeString() { return "OcclusionScene"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t indexRenderers; ///< the first
    int32_t sizeRenderers;
    int32_t indexPortals;
    int32_t sizePortals;
    GUID scene; ///< as in the scene's OcclusionCullingSettings
};

/// Baked data that tell which objects hide others, for scenes that were baked together. The occlusion module reads it.
///
/// Static renderers and portals have one numbering there: first the renderers of all scenes, then the portals.
class OcclusionCullingData : public NamedObject
{
    DECLARE_NATIVE_CLASS(OcclusionCullingData, NamedObject, 363)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;

    /// Returns null without the module, and for data that it can't read.
    OcclusionData* GetBakedData() const { return m_BakedData; }
    const OcclusionScene* FindScene(const GUID& scene) const; ///< may be null
    uint32_t GetStaticRendererCount() const;                  ///< of all scenes

protected:
    ~OcclusionCullingData() override = default;

private:
    void SetBakedData(const dynamic_array<uint8_t>& bytes);

    OcclusionData* m_BakedData = nullptr;
    dynamic_array<OcclusionScene> m_Scenes;
};
