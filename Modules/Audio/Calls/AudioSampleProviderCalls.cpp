/*
 * Lets scripts and native plug-ins use sample providers, which they know by number and not by
 * pointer. Simple calls are generated from the provider's member functions: the wrapper looks up
 * the number, holds a reference during the call and returns a zero value when there is no such
 * provider. A second part plays providers through audio sources. It keeps a channel for each
 * registered provider in a map and builds the channels anew whenever the sound system starts up.
 */
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Providers/AudioSampleProvider.h"
#include "Modules/Audio/Providers/AudioSampleProviderChannel.h"
#include "Modules/Audio/Providers/SoundDecoder.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Export/InternalCalls.h"

#include <map>

#define PROVIDER "QuarnEngine.Experimental.Audio.AudioSampleProvider::Internal"
#define SOURCE "QuarnEngine.Experimental.Audio.AudioSourceExtensionsInternal::Internal_"

namespace
{
using Provider = AudioSampleProvider;

// Turns the type of a provider's member function into that of a free function with the number in
// front. Thus bool (Provider::*)(float) becomes bool (*)(uint32_t, float).
template <class Function>
struct MemberOf;
template <class Result, class... A>
struct MemberOf<Result (Provider::*)(A...)>
{
    using Call = Result (*)(uint32_t id, A... arguments);
};
// Const functions are a different type and need their own match, but lead to the same Call. A
// noexcept function would match neither form and fail to compile.
template <class Result, class... A>
struct MemberOf<Result (Provider::*)(A...) const> : MemberOf<Result (Provider::*)(A...)>
{
};

// Takes Call apart again, so that Run has exactly the parameters and result that the binding
// should see. The bound address is thus that of an ordinary function.
template <auto kFunction, class Call>
struct ByID;
template <auto kFunction, class Result, class... A>
struct ByID<kFunction, Result (*)(uint32_t, A...)>
{
    static Result Run(uint32_t id, A... arguments)
    {
        // Held in a local until the call has returned, so the provider cannot go away in the
        // middle of it.
        const SharedObjectRef<Provider> provider = Provider::Acquire(id);
        // Result() is 0, false or null, and it is also valid for void, so setters and getters can
        // share this line.
        return provider ? ((*provider).*kFunction)(arguments...) : Result();
    }
};

/// Calls a function of the provider with this number. The result is 0 when there is no such provider.
template <auto kFunction>
void Bind(const char* name)
{
    BindInternalCall<&ByID<kFunction, typename MemberOf<decltype(kFunction)>::Call>::Run>(name);
}

// Binds a setter and a clearer for one kind of event. The kind is a template argument because the
// lambdas capture nothing. A number without a provider is ignored by both.
template <Provider::HandlerType kType>
void BindHandler(const char* setter, const char* clearer)
{
    BindInternalCall(setter,
                     [](uint32_t id, void* function, void* userData)
                     {
                         using Function = decltype(Provider::Handler::function);
                         // The function arrives from the script as a bare pointer and is cast to
                         // the type of the handler's own field. It must have that signature, as
                         // nothing can check it here. The function and its user data are set
                         // together in one call.
                         if (const SharedObjectRef<Provider> provider = Provider::Acquire(id))
                             provider->SetHandler(kType, {reinterpret_cast<Function>(function), userData});
                     });
    BindInternalCall(clearer,
                     [](uint32_t id)
                     {
                         if (const SharedObjectRef<Provider> provider = Provider::Acquire(id))
                             provider->SetHandler(kType, {});
                     });
}

void GetFormatInfo(uint32_t id, uint16_t& channelCount, uint32_t& sampleRate)
{
    // Acquired once, so both values come from the same provider. Both are written even when there
    // is none, and are then 0.
    const SharedObjectRef<Provider> provider = Provider::Acquire(id);
    channelCount = provider ? provider->GetChannelCount() : 0;
    sampleRate = provider ? provider->GetSampleRate() : 0;
}

/// Consumes samples for plug-ins and jobs, on any thread.
uint32_t ConsumeSampleFrames(uint32_t id, float* buffer, uint32_t frameCount)
{
    // A null buffer skips the lookup and ends in the same result as an unknown number, which is 0.
    const SharedObjectRef<Provider> provider = buffer ? Provider::Acquire(id) : SharedObjectRef<Provider>();
    // The buffer has to hold frames times channels: 512 frames of stereo need 1024 floats. The
    // count is widened before it is multiplied, so that a 64-bit build does not overflow at 32
    // bits.
    return provider ? provider->ConsumeSampleFrames({buffer, size_t(frameCount) * provider->GetChannelCount()}) : 0;
}

// --- Providers that play through sources ---

struct SourceChannel
{
    // May resolve to null once the source is gone, so it is tested before use.
    PPtr<AudioSource> source;
    std::unique_ptr<AudioSampleProviderChannel> channel; // null when a new sound system could not play it
};
// The provider is the key, so it can play through one source at a time, while one source may
// appear under several providers.
std::map<uint32_t, SourceChannel> s_SourceChannels; // by provider

/// Plays all sources again that the sound system has stopped.
void PlayAgain()
{
    for (auto& [id, playing] : s_SourceChannels)
    {
        // The new channel is made before the assignment destroys the old one. If creation fails,
        // the entry stays with a null channel, and the next start of the sound system tries again.
        playing.channel = AudioSampleProviderChannel::Create(id, AudioSampleProviderChannel::kPositioned);
        if (AudioSource* source = playing.source; source && playing.channel)
            source->RegisterSampleProviderChannel(playing.channel->GetChannel());
    }
}

// Listens for sound system starts between initialization and cleanup. Cleanup stops listening
// first and then destroys the channels, instead of leaving them to the destruction of globals.
const InitializeCleanupRecord
    s_SourceChannelsRecord([](void*) { GlobalCallbacks::Get().audioSystemStartedUp.Register(&PlayAgain); },
                           [](void*)
                           {
                               GlobalCallbacks::Get().audioSystemStartedUp.Unregister(&PlayAgain);
                               s_SourceChannels.clear();
                           });

// Returns null when the provider exists, so callers can store the result and test it in one step.
ScriptingExceptionPtr CheckProvider(uint32_t id)
{
    return Provider::Exists(id) ? nullptr : CreateArgumentException("Invalid provider.");
}

// Makes a channel for the provider and plays it through the source. Each failure sets an exception
// and returns before the source or the map has changed.
void Register(AudioSource& source, uint32_t id, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckProvider(id)))
        return;
    // Refuses any second registration, even with the same source. Assigning over the entry would
    // destroy a channel that its source still has.
    if (s_SourceChannels.contains(id))
    {
        *exception = CreateArgumentException("Provider already registered with another source.");
        return;
    }
    auto channel = AudioSampleProviderChannel::Create(id, AudioSampleProviderChannel::kPositioned);
    if (!channel)
    {
        *exception = CreateInvalidOperationException("Unable to create provider channel.");
        return;
    }
    // Has to come before the move below, which leaves the local pointer null. The move passes on
    // ownership and does not relocate the channel, so what the source received stays valid.
    source.RegisterSampleProviderChannel(channel->GetChannel());
    s_SourceChannels[id] = {&source, std::move(channel)};
}

// Takes the channel from the source and forgets the entry. The provider must still exist, so
// scripts have to call this before they remove it.
void Unregister(AudioSource& source, uint32_t id, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckProvider(id)))
        return;
    const auto found = s_SourceChannels.find(id);
    if (found == s_SourceChannels.end())
    {
        *exception = CreateInvalidOperationException("Provider not registered with source.");
        return;
    }
    // The source lets go of the channel before erase destroys it. After a restart that could not
    // create a channel there is nothing to take back, and just the entry goes.
    if (found->second.channel)
        source.UnregisterSampleProviderChannel(found->second.channel->GetChannel());
    s_SourceChannels.erase(found);
}

// Written out instead of using Bind, because an unknown number must raise an exception here and
// not just return 0.
float GetSpeed(uint32_t id, ScriptingExceptionPtr* exception)
{
    const SharedObjectRef<Provider> provider = Provider::Acquire(id);
    if (!provider)
        *exception = CreateArgumentException("Invalid provider.");
    return provider ? provider->GetSpeed() : 0;
}
} // namespace

static uint32_t CreateAudioClipSampleProvider(AudioClip& self, uint64_t start, int64_t end, bool loops,
                                              bool alwaysOnJob, bool loopsToZero, ScriptingExceptionPtr* exception)
{
    // The values fill the parameters by position. The last three are all bool, so swapping two of
    // them would still compile.
    return self.CreateAudioClipSampleProvider({start, end, loops, alwaysOnJob, loopsToZero}, exception);
}

void BindAudioSampleProviderCalls()
{
    BindInternalCall<&Provider::Create>(PROVIDER "CreateSampleProvider");
    BindInternalCall(PROVIDER "Remove", [](uint32_t id) { Provider::Remove(id); });
    BindInternalCall<&Provider::Exists>(PROVIDER "IsValid");
    BindInternalCall<&GetFormatInfo>(PROVIDER "GetFormatInfo");
    Bind<&Provider::GetScriptingObject>(PROVIDER "GetScriptingPtr");
    Bind<&Provider::SetScriptingObject>(PROVIDER "SetScriptingPtr");

    Bind<&Provider::GetMaxSampleFrameCount>(PROVIDER "GetMaxSampleFrameCount");
    Bind<&Provider::GetAvailableSampleFrameCount>(PROVIDER "GetAvailableSampleFrameCount");
    Bind<&Provider::GetFreeSampleFrameCount>(PROVIDER "GetFreeSampleFrameCount");
    Bind<&Provider::GetFreeSampleFrameCountLowThreshold>(PROVIDER "GetFreeSampleFrameCountLowThreshold");
    Bind<&Provider::SetFreeSampleFrameCountLowThreshold>(PROVIDER "SetFreeSampleFrameCountLowThreshold");
    Bind<&Provider::GetEnableSampleFramesAvailableEvents>(PROVIDER "GetEnableSampleFramesAvailableEvents");
    Bind<&Provider::SetEnableSampleFramesAvailableEvents>(PROVIDER "SetEnableSampleFramesAvailableEvents");
    Bind<&Provider::GetEnableSilencePadding>(PROVIDER "GetEnableSilencePadding");
    Bind<&Provider::SetEnableSilencePadding>(PROVIDER "SetEnableSilencePadding");
    BindHandler<Provider::kSampleFramesAvailable>(PROVIDER "SetSampleFramesAvailableNativeHandler",
                                                  PROVIDER "ClearSampleFramesAvailableNativeHandler");
    BindHandler<Provider::kSampleFramesOverflow>(PROVIDER "SetSampleFramesOverflowNativeHandler",
                                                 PROVIDER "ClearSampleFramesOverflowNativeHandler");

    Bind<&Provider::QueueSampleFrames>(PROVIDER "QueueSampleFrames");
    // Hands out the address of ConsumeSampleFrames, so native code can call it without going
    // through a script. Its parameters and result are therefore a contract with that code and
    // cannot change freely.
    BindInternalCall(PROVIDER "GetConsumeSampleFramesNativeFunctionPtr",
                     [] { return reinterpret_cast<void*>(&ConsumeSampleFrames); });

    BindInternalCall<&GetSpeed>("QuarnEngine.Experimental.Audio.AudioSampleProviderExtensionsInternal::"
                                "InternalGetAudioSampleProviderSpeed");
    BindInternalCall<&CreateAudioClipSampleProvider>(
        "QuarnEngine.Experimental.Audio.AudioClipExtensionsInternal::Internal_CreateAudioClipSampleProvider");
    BindInternalCall<&Register>(SOURCE "RegisterSampleProviderWithAudioSource");
    BindInternalCall<&Unregister>(SOURCE "UnregisterSampleProviderFromAudioSource");
}
