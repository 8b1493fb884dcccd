#include "Modules/VFX/Values/VFXEventAttribute.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"

void VFXEventAttribute::InitFromAsset(const VisualEffectAsset& asset)
{
    Detach();
    m_Own.Initialize(asset.GetEventAttributeDesc(), true);
}

void VFXEventAttribute::InitFromEventAttribute(const VFXEventAttribute& source)
{
    if (&source != this)
        InitFromRecord(*source.m_Buffer, source.m_Instance);
}

void VFXEventAttribute::InitFromRecord(const VFXCPUBuffer& buffer, uint32_t instance)
{
    Detach();
    m_Own.InitializeFromRecord(buffer, buffer.GetRecord(instance));
}

void VFXEventAttribute::Attach(VFXCPUBuffer& buffer, uint32_t instance)
{
    m_Own.Release();
    m_Buffer = &buffer;
    m_Instance = instance;
}

void VFXEventAttribute::Detach()
{
    m_Own.Release();
    m_Buffer = &m_Own;
    m_Instance = 0;
}

const uint32_t* VFXEventAttribute::Find(FastPropertyName name, uint32_t type) const
{
    const VFXCPUBuffer::Attribute* attribute = m_Buffer->FindAttribute(name);
    const uint32_t* record = GetWords();
    return record && attribute && attribute->type == type ? record + attribute->offset : nullptr;
}

void VFXEventAttribute::CopyValuesFrom(const VFXEventAttribute& source)
{
    const uint32_t* record = source.GetWords();
    if (!record || !GetWords())
        return;
    VFXRemapper remapper(kMemTempAlloc);
    VFXCPUBuffer::BuildRemapper(remapper, *source.m_Buffer, *m_Buffer);
    VFXCPUBuffer::ApplyRemapper(remapper, record, *m_Buffer, 0, m_Instance);
}
