#include "Modules/Audio/Sound/SoundHandle.h"

#include "Host/Sound/Sound.h"
#include "Modules/Audio/Sound/SoundInstance.h"

#include <utility>

SoundHandle::SoundHandle(Instance& instance) : m_Target(instance.m_Target) {}

SoundHandle& SoundHandle::operator=(SoundHandle other)
{
    std::swap(m_Target, other.m_Target);
    return *this;
}

void SoundHandle::Reset()
{
    constexpr int kThisAndTheInstance = 2;
    Instance* instance = Get();
    if (instance && m_Target->GetRefCount() == kThisAndTheInstance)
        instance->QueueForDisposal();
    m_Target = {};
}

SoundChannel SoundHandle::CreateChannel(bool paused)
{
    return *this && GetLoadState() != kFailed ? Instance::CreateChannel(*this, paused) : SoundChannel();
}

SoundHandle::LoadState SoundHandle::GetLoadState() const
{
    const Instance* instance = Get();
    return instance ? instance->GetLoadState() : kNoSound;
}

const SoundHandle::Instance* SoundHandle::GetReady() const
{
    return GetLoadState() == kReady ? Get() : nullptr;
}

uint32_t SoundHandle::GetID() const
{
    return *this ? Get()->m_ID : 0;
}

AudioClip* SoundHandle::GetOwnerClip() const
{
    const Instance* instance = GetReady();
    return instance ? instance->GetOwner() : nullptr;
}

uint32_t SoundHandle::GetLengthPCM() const
{
    const Instance* instance = GetReady();
    return instance ? instance->m_Sound->GetLength() : 0;
}

float SoundHandle::GetLengthMS() const
{
    const Instance* instance = GetReady();
    return instance ? float(uint64_t(instance->m_Sound->GetLength()) * 1000 / uint64_t(GetFrequency())) : 0;
}

int32_t SoundHandle::GetChannels() const
{
    int32_t channels = 0;
    if (const Instance* instance = GetReady())
        instance->m_Sound->GetFormat(&channels);
    return channels;
}

int32_t SoundHandle::GetBitsPerSample() const
{
    int32_t bits = 0;
    if (const Instance* instance = GetReady())
        instance->m_Sound->GetFormat(nullptr, &bits);
    return bits;
}

float SoundHandle::GetFrequency() const
{
    const Instance* instance = GetReady();
    return instance ? instance->m_Sound->GetDefaultFrequency() : 0;
}

SoundKit::SampleFormat SoundHandle::GetSampleFormat() const
{
    const Instance* instance = GetReady();
    return instance ? instance->m_SampleFormat : SoundKit::kNoFormat;
}

const void* SoundHandle::GetBankData(uint32_t& size) const
{
    const Instance* instance = GetReady();
    size = instance ? instance->m_BankBufferSize : 0;
    return instance ? instance->m_BankBuffer : nullptr;
}

const void* SoundHandle::GetPCMData() const
{
    const Instance* instance = GetReady();
    return instance ? instance->m_PCMData : nullptr;
}
