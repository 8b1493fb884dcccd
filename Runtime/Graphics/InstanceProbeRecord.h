#pragma once

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Lighting/DefaultLightProbe.h"

#include <algorithm>

/// The properties that all instances of one draw share, when scripts draw a mesh many times: their sheet, which holds
/// an array for each property that differs, and the light probe, as far as there is one for all of them.
///
///     InstanceProbeRecord record(sheet, firstOrder, nullptr, nullptr, 0, renderingLayer);
class InstanceProbeRecord
{
public:
    enum Given : uint8_t
    {
        kFirstOrder = 1,  ///< "quarn_SHAr" to "quarn_SHAb"
        kSecondOrder = 2, ///< "quarn_SHBr" to "quarn_SHC"
        kOcclusion = 4
    };

    /// A record in which nothing is given.
    InstanceProbeRecord() { std::copy_n(kDefaultLightProbe, 8, m_Vectors); }

    /// The pointers lead to 3, 4 and 1 vectors, or are null. Without `occlusion`, each instance's own is read, from the
    /// given channel.
    InstanceProbeRecord(const ShaderPropertySheet& sheet, const Vector4f* firstOrder, const Vector4f* secondOrder,
                        const Vector4f* occlusion, int32_t occlusionChannel, uint32_t renderingLayer)
        : InstanceProbeRecord()
    {
        m_Sheet = &sheet;
        m_OcclusionChannel = occlusion ? -1 : occlusionChannel;
        m_RenderingLayer = renderingLayer;
        sheet.AddRef();
        m_SplitGroups |= (firstOrder ? 0 : 1 << 4) | (secondOrder ? 0 : 1 << 7);
        Take(firstOrder, 3, m_Vectors, kFirstOrder);
        Take(secondOrder, 4, m_Vectors + 3, kSecondOrder);
        Take(occlusion, 1, m_Vectors + 7, kOcclusion);
    }

    InstanceProbeRecord(const InstanceProbeRecord& other) { *this = other; }
    ~InstanceProbeRecord() { Release(); }

    InstanceProbeRecord& operator=(const InstanceProbeRecord& other)
    {
        const ShaderPropertySheet* const sheet = other.m_Sheet;
        if (sheet)
            sheet->AddRef(); // before the old one goes, which may be the same
        Release();
        m_Sheet = sheet;
        std::copy_n(other.m_Vectors, 8, m_Vectors);
        m_OcclusionChannel = other.m_OcclusionChannel;
        m_RenderingLayer = other.m_RenderingLayer;
        m_SplitGroups = other.m_SplitGroups;
        m_Given = other.m_Given;
        return *this;
    }

    const ShaderPropertySheet* GetSheet() const { return m_Sheet; }
    bool Has(Given what) const { return (m_Given & what) != 0; }
    const Vector4f* GetLight() const { return m_Vectors; } ///< seven vectors
    const Vector4f& GetOcclusion() const { return m_Vectors[7]; }
    int32_t GetOcclusionChannel() const { return m_OcclusionChannel; } ///< -1: none
    uint32_t GetRenderingLayer() const { return m_RenderingLayer; }

    /// The groups of built-in properties whose members are written one by one. Each is named by the property that
    /// begins it.
    uint32_t GetSplitGroups() const { return m_SplitGroups; }

private:
    void Take(const Vector4f* source, int count, Vector4f* destination, Given what)
    {
        if (!source)
            return;
        std::copy_n(source, count, destination);
        m_Given |= what;
    }
    void Release()
    {
        if (m_Sheet)
            m_Sheet->Release();
        m_Sheet = nullptr;
    }

    const ShaderPropertySheet* m_Sheet = nullptr;
    Vector4f m_Vectors[8];
    int32_t m_OcclusionChannel = 0;
    uint32_t m_RenderingLayer = 0;
    uint32_t m_SplitGroups = 1 << 2 | 1 << 12; // sprites and lightmaps always are
    uint8_t m_Given = 0;
};
