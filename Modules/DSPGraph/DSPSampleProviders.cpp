/*
 * Holds references to streams and counts, by the number of the stream, how often the nodes of a
 * graph use each. The first Add tells the producer that its stream is used, the last Remove that
 * it is free. Without an audio module, new references stay empty and no producer is told anything.
 */
#include "Modules/DSPGraph/DSPSampleProviders.h"

#include "Runtime/Modules/AudioModuleInterface.h"

static void SetUsed(const SampleProviderRef& provider, bool isUsed)
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->SetSampleProviderUsed(*provider.Get(), isUsed);
}

SampleProviderRef::SampleProviderRef(uint32_t id)
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        m_Provider = audio->AcquireSampleProvider(id);
    // The number stays 0 if nothing was acquired.
    if (m_Provider)
        m_ID = id;
}

SampleProviderRef::~SampleProviderRef()
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface(); audio && m_Provider)
        audio->ReleaseSampleProvider(*m_Provider);
}

bool SampleProviderRef::IsRegistered() const
{
    AudioModuleInterface* audio = GetAudioModuleInterface();
    return audio && m_Provider && audio->SampleProviderExists(m_ID);
}

SampleProviderUses::~SampleProviderUses()
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        for (const auto& [id, use] : m_Uses)
            if (use.isOwned)
                audio->RemoveSampleProvider(id);
}

void SampleProviderUses::Add(const SampleProviderRef& provider, bool isOwned)
{
    if (!provider)
        return;
    Use& use = m_Uses[provider.GetID()];
    use.isOwned |= isOwned;
    if (use.count++ == 0)
        SetUsed(provider, true);
}

void SampleProviderUses::Remove(const SampleProviderRef& provider)
{
    if (!provider)
        return;
    // Each Remove or Replace must match an earlier Add, which made this entry.
    const auto use = m_Uses.find(provider.GetID());
    if (--use->second.count > 0)
        return;
    if (AudioModuleInterface* audio = GetAudioModuleInterface(); audio && use->second.isOwned)
        audio->RemoveSampleProvider(provider.GetID());
    SetUsed(provider, false);
    m_Uses.erase(use);
}

void SampleProviderUses::Replace(const SampleProviderRef& provider)
{
    if (!provider)
        return;
    const auto use = m_Uses.find(provider.GetID());
    // An owned stream keeps its entry even at a count of 0, so that the destructor can still
    // remove it.
    if (--use->second.count == 0 && !use->second.isOwned)
        m_Uses.erase(use);
}
