/*
 * Registers the playable types under their script names, so that scripts and C++ agree on them.
 * Graphs, playables and outputs each show their node and version as the private fields m_Handle
 * and m_Version. Calls for an asset arrive at static functions, which pass them on to its virtual
 * methods.
 */
#include "ScriptClasses/Playables.h"

namespace QuarnEngine
{
namespace
{
constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
// Expands to two arguments: NAME("FrameRate") gives "QuarnEngine.Playables.FrameRate" and
// kAssembly.
#define NAME(name) "QuarnEngine.Playables." name, kAssembly

const auto s_FrameRate = Class<FrameRate>(NAME("FrameRate")).Field("m_Rate", &FrameRate::rate, kPrivate);
const auto s_PlayableHandle = Class<PlayableHandle>(NAME("PlayableHandle"))
                                  .Field("m_Handle", &PlayableHandle::node, kPrivate)
                                  .Field("m_Version", &PlayableHandle::version, kPrivate);
const auto s_PlayableOutputHandle = Class<PlayableOutputHandle>(NAME("PlayableOutputHandle"))
                                        .Field("m_Handle", &PlayableOutputHandle::node, kPrivate)
                                        .Field("m_Version", &PlayableOutputHandle::version, kPrivate);
const auto s_PlayableGraph = Class<PlayableGraph>(NAME("PlayableGraph"))
                                 .Field("m_Handle", &PlayableGraph::node, kPrivate)
                                 .Field("m_Version", &PlayableGraph::version, kPrivate);
const auto s_FrameData = Class<FrameData>(NAME("FrameData"));

const auto s_PlayableBehaviour = Class<PlayableBehaviour, System::Object>(NAME("PlayableBehaviour"));
const auto s_INotificationReceiver =
    Class<void>(NAME("INotificationReceiver"))
        .StandsFor<INotificationReceiver>()
        .Interface()
        .AbstractMethod<void(PlayableHandle, System::Object*, System::Object*)>("OnNotify");

// Both functions return their result through an untyped pointer, so the casts must match what the
// caller has room for: a PlayableHandle and a double. The calls are virtual. An asset that
// overrides neither method gives a null handle and an endless duration.
const auto s_PlayableAsset =
    Class<PlayableAsset, ScriptableObject>(NAME("PlayableAsset"))
        .StaticMethod("Internal_CreatePlayable",
                      [](PlayableAsset* asset, PlayableGraph graph, GameObject* owner, void* playable)
                      { *static_cast<PlayableHandle*>(playable) = asset->CreatePlayable(graph, owner); })
        .StaticMethod("Internal_GetPlayableAssetDuration", [](PlayableAsset* asset, void* duration)
                      { *static_cast<double*>(duration) = asset->GetDuration(); })
        .ConstructedAtBirth();
} // namespace
} // namespace QuarnEngine
