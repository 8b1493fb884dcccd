#pragma once

#include "Host/Enlighten/CpuSystem.h"

class AtlasTextureSet;

/// Tells the solver where one of a system's lightmaps lies in its atlas. It is a user of the atlas as long as it lives.
class QuarnGPUTextureUpdater final : public Enlighten::IGpuTextureUpdater
{
public:
    /// The texture must be there, and the part lie in it.
    static QuarnGPUTextureUpdater* Create(AtlasTextureSet& atlas, Enlighten::SystemOutput output, uint32_t x,
                                          uint32_t y);
    void Release() override;

    void* GetData() override;
    uint32_t GetRowPitch() const override { return m_RowPitch; }
    bool HasFormat(uint32_t texelFormat) const override { return texelFormat == m_Format; }

private:
    template <class T, class... Arguments>
    friend T* Geo::New(const char*, Arguments&&...);
    template <class T>
    friend void Geo::Delete(T*, const char*);

    QuarnGPUTextureUpdater(AtlasTextureSet& atlas, Enlighten::SystemOutput output, uint32_t x, uint32_t y);
    ~QuarnGPUTextureUpdater() override;

    AtlasTextureSet& m_Atlas;
    const Enlighten::SystemOutput m_Output;
    Enlighten::TexelFormat m_Format;
    uint32_t m_RowPitch; // of the atlas
    size_t m_Offset;     // of the first texel
};

/// A lightmap as the solver has it.
class QuarnGPUTexture final : public Enlighten::IGpuTexture
{
public:
    /// Takes the updater over. Returns null for null.
    static QuarnGPUTexture* Create(QuarnGPUTextureUpdater* updater);
    void Release() override;
    QuarnGPUTextureUpdater* GetUpdater() override { return m_Updater; }

private:
    template <class T, class... Arguments>
    friend T* Geo::New(const char*, Arguments&&...);
    template <class T>
    friend void Geo::Delete(T*, const char*);

    explicit QuarnGPUTexture(QuarnGPUTextureUpdater* updater) : m_Updater(updater) {}
    ~QuarnGPUTexture() override { m_Updater->Release(); }

    QuarnGPUTextureUpdater* const m_Updater;
};
