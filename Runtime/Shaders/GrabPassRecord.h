#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/RectInt.h"

/// Where a camera's grab passes of one name put the screen.
struct GrabPassRecord
{
    explicit GrabPassRecord(MemLabelId label) : properties(label) {}

    ShaderPropertySheet properties; ///< the texture, by its name
    RenderSurfaceHandle surface = nullptr;
    RectInt rectangle;          ///< in pixels of the camera's target
    bool isDefaultName = false; ///< then each pass grabs again
    bool isGrabbed = false;
};

/// The grab textures that a render loop has prepared, by the names of the properties through which shaders read them.
/// They end with the map.
class GrabPassRecordMap
{
public:
    explicit GrabPassRecordMap(MemLabelId label) : m_Label(label), m_Records(label) {}
    GrabPassRecordMap(const GrabPassRecordMap&) = delete;
    ~GrabPassRecordMap()
    {
        for (auto& [name, record] : m_Records)
            DeleteWithLabel(record, m_Label);
    }

    GrabPassRecord* Find(FastPropertyName name) const
    {
        const auto entry = m_Records.find(name.index);
        return entry != m_Records.end() ? entry->second : nullptr;
    }
    GrabPassRecord& FindOrAdd(FastPropertyName name)
    {
        GrabPassRecord*& record = m_Records[name.index];
        if (!record)
            record = NewWithLabel<GrabPassRecord>(m_Label, m_Label);
        return *record;
    }

private:
    const MemLabelId m_Label;
    core::hash_map<uint32_t, GrabPassRecord*> m_Records;
};
