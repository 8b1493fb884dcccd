/*
 * Exercises playable graphs from script code: building and cutting graphs, outputs and
 * notifications, audio and texture playables, and the director that plays assets. The Check
 * functions stand alone and mostly destroy the graph they make. The tracer and the assets serve
 * tests outside as well: PlayableTracer passes its callbacks on through an internal call, and the
 * assets create the playables that a director asks for. MakeDirector and TakeEvents share
 * s_Events, in which the directors' events pile up until they are taken.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AudioPlayables.h"
#include "ScriptClasses/PlayableDirector.h"
#include "ScriptClasses/TexturePlayables.h"

using namespace QuarnEngine;

namespace
{
/// Hands everything it hears to the test, which may then do anything that a script may: the test registers the internal
/// call "Game.PlayableTracer::Call" (receiver, name of the method, the playable, the frame or null, the user data).
struct PlayableTracer : PlayableBehaviour
{
    float brightness = 0;
    bool isLit = false;
    Object* asset = nullptr;
    static inline float s_Total = 0;

    // Playable and frame are handed on as pointers to the caller's arguments, so the receiver may
    // use them only during the call. The frame stays null for graph callbacks, and the user data
    // is given by ProcessFrame alone.
    void Call(const char* method, const PlayableHandle& playable, const FrameData* frame = nullptr,
              System::Object* userData = nullptr)
    {
        static InternalCall<void(PlayableTracer*, const char*, const PlayableHandle*, const FrameData*,
                                 System::Object*)>
            s_Call("Game.PlayableTracer::Call");
        s_Call(this, method, &playable, frame, userData);
    }
};

// The argument serves both as the registered name and as the name reported to the test, so the two
// cannot differ. The leading dot continues the chain of the class registration.
#define ON_GRAPH(name)                                                                                                 \
    .Method(#name, [](PlayableTracer* self, PlayableHandle playable) { self->Call(#name, playable); })
// Like ON_GRAPH, for callbacks that also receive a frame.
#define ON_FRAME(name)                                                                                                 \
    .Method(#name, [](PlayableTracer* self, PlayableHandle playable, FrameData frame)                                  \
            { self->Call(#name, playable, &frame); })
const auto s_PlayableTracer = Class<PlayableTracer, PlayableBehaviour>("Game.PlayableTracer")
                                  .Field("brightness", &PlayableTracer::brightness)
                                  .Field("isLit", &PlayableTracer::isLit)
                                  .Field("asset", &PlayableTracer::asset)
                                  .StaticField("total", &PlayableTracer::s_Total)
                              // clang-format off
        ON_GRAPH(OnPlayableCreate) ON_GRAPH(OnPlayableDestroy) ON_GRAPH(OnGraphStart) ON_GRAPH(OnGraphStop)
        ON_FRAME(OnBehaviourPlay) ON_FRAME(OnBehaviourPause) ON_FRAME(OnBehaviourDelay)
        ON_FRAME(PrepareData) ON_FRAME(PrepareFrame)
                                  // clang-format on
                                  .Method("ProcessFrame", [](PlayableTracer* self, PlayableHandle playable,
                                                             FrameData frame, System::Object* userData)
                                          { self->Call("ProcessFrame", playable, &frame, userData); });

/// Has one method, which it inherits.
struct QuietTracer : PlayableTracer
{
};
const auto s_QuietTracer = Class<QuietTracer, PlayableTracer>("Game.QuietTracer");

void CheckGraphs()
{
    PlayableGraph graph = PlayableGraph::Create("test");
    Expect(graph.IsValid() && !graph.IsPlaying() && !graph.IsDone());
    Expect(graph.GetTimeUpdateMode() == DirectorUpdateMode::DSPClock && graph.GetFrameRate().rate == 30);
    graph.EnableMatchFrameRate({-24});
    PlayableGraph other = PlayableGraph::Create();
    // Takes over mode and rate from the other graph: matching was never enabled on this one, yet
    // it is on afterwards, at -24.
    other.SynchronizeEvaluation(graph);
    Expect(other.IsMatchFrameRateEnabled() && other.GetFrameRate().rate == -24);

    System::Object* resolver = String::New("resolver");
    graph.SetResolver(resolver);
    Expect(graph.GetResolver() == resolver);

    PlayableHandle mixer = graph.CreatePlayable();
    mixer.SetInputCount(2);
    PlayableHandle clip = graph.CreatePlayable();
    // Playables that feed nothing count as roots, so there are two at first. Once the clip feeds
    // the mixer, only the mixer is left.
    Expect(graph.GetPlayableCount() == 2 && graph.GetRootPlayableCount() == 2);
    Expect(graph.Connect(clip, 0, mixer, 1) && mixer.GetInput(1) == clip && clip.GetOutput(0) == mixer);
    Expect(graph.GetRootPlayableCount() == 1 && graph.GetRootPlayable(0) == mixer);
    Expect(graph.GetRootPlayable(-1).IsNull() && mixer.GetInput(2).IsNull());
    // A graph refuses to connect playables that belong to another. An empty source is no error but
    // a way to disconnect: it empties input 1, and the clip feeds nothing again. An empty target,
    // however, throws.
    Expect(!other.Connect(clip, 0, mixer, 0) && graph.Connect({}, 0, mixer, 1) && clip.GetOutput(0).IsNull());
    ExpectThrows<System::ArgumentNullException>([&] { graph.Connect(clip, 0, {}, 0); });

    other.DestroyPlayable(clip); // is none of its own
    Expect(clip.IsValid());
    // The connection was cut above and is needed again, or destroying the mixer's subgraph would
    // not reach the clip.
    graph.Connect(clip, 0, mixer, 1);
    graph.DestroySubgraph(mixer);
    Expect(!clip.IsValid() && !mixer.IsValid() && graph.GetPlayableCount() == 0);
    // Handles fail in two ways: one whose playable was destroyed gives ArgumentException, one that
    // never had any gives ArgumentNullException. Graphs differ in the second case, with
    // NullReferenceException.
    ExpectThrows<System::ArgumentException>([&] { clip.GetTime(); });
    ExpectThrows<System::ArgumentNullException>([] { PlayableHandle().GetScriptInstance(); });

    graph.Destroy();
    Expect(!graph.IsValid());
    ExpectThrows<System::ArgumentException>([&] { graph.Play(); });
    ExpectThrows<System::NullReferenceException>([] { PlayableGraph().Play(); });
}

void CheckPlayables()
{
    PlayableGraph graph = PlayableGraph::Create();
    PlayableHandle playable = graph.CreatePlayable();
    Expect(playable.GetGraph().IsValid() && playable.GetPlayState() == PlayState::Playing);
    Expect(playable.GetSpeed() == 1 && playable.GetDuration() == std::numeric_limits<double>::max());
    playable.SetDelay(2);
    Expect(playable.GetPlayState() == PlayState::Delayed);
    // Pausing also drops the delay, so the playable does not go back to waiting afterwards.
    playable.Pause();
    Expect(playable.GetPlayState() == PlayState::Paused && playable.GetDelay() == 0);
    playable.SetTraversalMode(3);
    Expect(playable.GetTraversalMode() == 1);

    ExpectThrows<System::ArgumentException>([=] { playable.SetInputCount(-1); });
    ExpectThrows<System::ArgumentException>([=] { playable.SetOutputCount(-1); });
    PlayableHandle input = graph.CreatePlayable();
    playable.SetInputCount(1);
    // A new input has weight 0, while -1 stands for an input that does not exist.
    Expect(playable.GetInputWeight(0) == 0 && playable.GetInputWeight(1) == -1);
    graph.Connect(input, 0, playable, 0);
    // This form finds the input by the playable connected to it. For one that is not among the
    // inputs nothing changes, so 0.5 remains.
    playable.SetInputWeight(input, 0.5F);
    playable.SetInputWeight(playable, 0.7F); // feeds nothing
    Expect(playable.GetInputWeight(0) == 0.5F);
    Expect(playable.GetPlayableType() != Type::Of<PlayableTracer>());
    graph.Destroy();
}

struct Listener : System::Object
{
    int32_t heard = 0;

    void OnNotify(PlayableHandle origin, System::Object* notification, System::Object* context)
    {
        // Counts just the pair that CheckOutputs pushes, with itself as the notification and no
        // origin. Anything else is ignored, and the count then shows it.
        if (notification == this && origin.IsNull())
            ++heard;
    }
};
const auto s_Listener = Class<Listener, System::Object>("Game.NotificationListener")
                            .Implements<INotificationReceiver>()
                            .Method("OnNotify", &Listener::OnNotify);

void CheckOutputs()
{
    PlayableGraph graph = PlayableGraph::Create();
    PlayableOutputHandle output = graph.CreateScriptOutput("output"), second = graph.CreateScriptOutput("");
    Expect(output.GetWeight() == 1 && output.GetSourcePlayable().IsNull() && !output.GetReferenceObject());
    // An index below 0 yields the first output, while one past the end yields a null handle.
    // GetRootPlayable, in contrast, gives null for -1.
    Expect(graph.GetOutputCount() == 2 && graph.GetOutput(-1) == output && graph.GetOutput(1) == second);
    Expect(graph.GetOutputCountByType(output.GetPlayableOutputType()) == 2);
    Expect(graph.GetOutputByType(output.GetPlayableOutputType(), 1) == second && graph.GetOutput(2).IsNull());

    PlayableHandle source = graph.CreatePlayable();
    output.SetSourcePlayable(source, 0);
    // Port 1 is accepted here, where the source is already connected through port 0. The second
    // output, which has no source yet, is refused the same port and stays empty.
    output.SetSourcePlayable(source, 1);
    Expect(output.GetSourcePlayable() == source && output.GetSourceOutputPort() == 1);
    second.SetSourcePlayable(source, 1); // is logged
    Expect(second.GetSourcePlayable().IsNull());
    output.SetSourcePlayable({});
    Expect(output.GetSourcePlayable().IsNull());
    graph.DestroyPlayable(source);
    ExpectThrows<System::ArgumentException>([=] { output.SetSourcePlayable(source); });

    GameObject* target = New<GameObject>("target");
    output.SetReferenceObject(target);
    output.SetUserData(target);
    Expect(output.GetReferenceObject() == target && output.GetUserData() == target);

    Listener* listener = New<Listener>();
    // The same receiver added twice is kept once, and an object that does not implement the
    // interface is not kept at all, hence a length of 1.
    output.AddNotificationReceiver(listener);
    output.AddNotificationReceiver(listener);
    output.AddNotificationReceiver(target); // hears nothing
    Expect(output.GetNotificationReceivers()->Length() == 1);
    // The check counts the notification after the graph has been evaluated, so each push is
    // followed by an Evaluate.
    output.PushNotification({}, listener);
    graph.Evaluate();
    Expect(listener->heard == 1);
    output.RemoveNotificationReceiver(listener);
    // Pushed while there is no receiver, and evaluated before the listener returns. It is lost,
    // not saved up, so the count stays at 1.
    output.PushNotification({}, listener);
    graph.Evaluate();
    output.AddNotificationReceiver(listener);
    graph.Evaluate();
    Expect(listener->heard == 1); // nobody was there

    graph.DestroyOutput(output);
    Expect(!output.IsValid() && graph.GetOutputCount() == 1);
    ExpectThrows<System::ArgumentException>([=] { output.GetWeight(); });
    graph.Destroy();
}

void CheckSounds()
{
    PlayableGraph graph = PlayableGraph::Create();
    AudioClip* clip = AudioClip::Create("Ramp", 100, 1, 48000);
    AudioClipPlayable playable = AudioClipPlayable::Create(graph, clip, true);
    Expect(playable.GetClip() == clip && playable.GetLooped() && playable.GetVolume() == 1);
    playable.SetPauseDelay(2);
    // A playable may do without a clip. Its other settings, such as the delay, stay as they are.
    playable.SetClip(nullptr);
    Expect(playable.GetPauseDelay() == 2 && !playable.GetClip() && !playable.IsChannelPlaying());
    AudioMixerPlayable mixer = AudioMixerPlayable::Create(graph, 1);
    // A clip can feed a mixer, but takes no input itself, so the way back is refused.
    Expect(graph.Connect(playable, 0, mixer, 0) && !graph.Connect(mixer, 0, playable, -1));
    // Both handles go to the same engine call, which has to tell the kinds of playable apart.
    Expect(CallEngine<"QuarnEngine.Audio.AudioClipPlayable::ValidateType", bool>(playable) &&
           !CallEngine<"QuarnEngine.Audio.AudioClipPlayable::ValidateType", bool>(mixer));

    AudioSource* source = New<GameObject>("radio")->AddComponent<AudioSource>();
    AudioPlayableOutput output = AudioPlayableOutput::Create(graph, "radio", source);
    output.SetSourcePlayable(mixer);
    output.SetEvaluateOnSeek(false);
    Expect(output.GetTarget() == source && !output.GetEvaluateOnSeek() && output.GetSourcePlayable() == mixer);
    ExpectThrows<System::ArgumentNullException>([] { AudioClipPlayable().GetVolume(); });
    graph.Destroy();
}

void CheckPictures()
{
    PlayableGraph graph = PlayableGraph::Create();
    auto* camera = New<GameObject>("gate")->AddComponent<Camera>();
    CameraPlayable playable = CameraPlayable::Create(graph, camera);
    Expect(playable.GetCamera() == camera);
    playable.SetCamera(nullptr);
    Expect(!playable.GetCamera());
    TextureMixerPlayable mixer = TextureMixerPlayable::Create(graph, 1);
    Expect(graph.Connect(playable, 0, mixer, 0) && !graph.Connect(mixer, 0, playable, -1));
    // The name is a template argument of CallEngine, so it has to be a constant array with static
    // storage or a literal. This one is used twice.
    constexpr char kValidateType[] = "QuarnEngine.Experimental.Playables.CameraPlayable::ValidateType";
    Expect(CallEngine<kValidateType, bool>(playable) && !CallEngine<kValidateType, bool>(mixer));

    MaterialEffectPlayable effect = MaterialEffectPlayable::Create(graph, nullptr, 2);
    Expect(!effect.GetMaterial() && effect.GetPass() == 2);
    // The pass is kept as given, even below 0 and without a material to check it against.
    effect.SetPass(-1);
    Expect(effect.GetPass() == -1);
    constexpr char kIsEffect[] = "QuarnEngine.Experimental.Playables.MaterialEffectPlayable::ValidateType";
    Expect(CallEngine<kIsEffect, bool>(effect) && !CallEngine<kIsEffect, bool>(mixer));

    auto* monitor = New<RenderTexture>(RenderTextureDescriptor{.width = 4, .height = 4});
    TexturePlayableOutput output = TexturePlayableOutput::Create(graph, "monitor", monitor);
    output.SetSourcePlayable(mixer);
    Expect(output.GetTarget() == monitor && output.GetSourcePlayable() == mixer);
    output.SetTarget(nullptr);
    Expect(!output.GetTarget());
    ExpectThrows<System::ArgumentNullException>([] { CameraPlayable().GetCamera(); });
    graph.Destroy();
}

/// Lasts for 5 seconds, and has one playable.
struct TracerAsset : PlayableAsset
{
    TracerAsset() {}

    // Gives the playable a PlayableTracer as its script, so whatever happens to the asset's graph
    // is reported to the test. The owner plays no part.
    PlayableHandle CreatePlayable(PlayableGraph graph, GameObject*) override
    {
        return graph.CreatePlayable<PlayableTracer>();
    }
    double GetDuration() override { return 5; }
};
const auto s_TracerAsset = Class<TracerAsset, PlayableAsset>("Game.TracerAsset");

/// A timeline of 5 seconds: the test puts its tracks below the playable, and moves them along with it. It registers the
/// internal call "Game.FilmAsset::Build" (the playable).
struct FilmAsset : PlayableAsset
{
    FilmAsset() {}

    // The playable must exist before the test is called, since the tracks are connected below it.
    // The handle is passed by pointer and is valid during the call.
    PlayableHandle CreatePlayable(PlayableGraph graph, GameObject*) override
    {
        static InternalCall<void(const PlayableHandle*)> s_Build("Game.FilmAsset::Build");
        const PlayableHandle playable = graph.CreatePlayable<PlayableTracer>();
        s_Build(&playable);
        return playable;
    }
    double GetDuration() override { return 5; }
};
const auto s_FilmAsset = Class<FilmAsset, PlayableAsset>("Game.FilmAsset");

/// Its outputs refer to the asset itself.
struct BandAsset : PlayableAsset
{
    BandAsset() {}

    // The order of the outputs matters: CheckDirector fetches the script output as 0 and the sound
    // output as 1. Both name this asset as their reference object, which makes it the key under
    // which a director binds them.
    PlayableHandle CreatePlayable(PlayableGraph graph, GameObject* owner) override
    {
        // Destroys the director's own object while the director is still building its graph. The
        // rest of the method then works on a graph whose owner is gone.
        if (s_DestroysOwner)
            DestroyImmediate(owner);
        graph.CreateScriptOutput("script").SetReferenceObject(this);
        AudioPlayableOutput::Create(graph, "sound", nullptr).SetReferenceObject(this);
        return graph.CreatePlayable();
    }
    static inline bool s_DestroysOwner = false;
};
const auto s_BandAsset = Class<BandAsset, PlayableAsset>("Game.BandAsset");

/// A component that hears notifications.
struct Singer : MonoBehaviour
{
    // Empty, since CheckDirector only asks whether the component is registered as a receiver, not
    // what it hears.
    void OnNotify(PlayableHandle, System::Object*, System::Object*) {}
};
const auto s_Singer = Class<Singer, MonoBehaviour>("Game.Singer")
                          .Implements<INotificationReceiver>()
                          .Method("OnNotify", &Singer::OnNotify);

// Shared by all directors from MakeDirector, so their events appear mixed, in order of arrival.
std::string s_Events;

/// Makes a director on a new game object "stage". TakeEvents tells what scripts have heard of it.
PlayableDirector* MakeDirector()
{
    auto* director = New<GameObject>("stage")->AddComponent<PlayableDirector>();
    director->played = [] { s_Events += "played "; };
    director->paused = [] { s_Events += "paused "; };
    director->stopped = [] { s_Events += "stopped "; };
    director->SetPlayableAsset(ScriptableObject::CreateInstance<TracerAsset>());
    return director;
}

void CheckDirector()
{
    PlayableDirector* director = MakeDirector();
    Expect(director->GetDuration() == 5 && director->GetPlayOnAwake() && director->GetState() == PlayState::Paused);
    director->SetInitialTime(2);
    Expect(director->GetTime() == 2);
    director->Play(FrameRate{0});
    Expect(director->GetTime() == 0 && director->GetPlayableGraph().IsValid());
    // The director sets itself as the resolver of the graph it builds.
    Expect(director->GetPlayableGraph().GetResolver() == director);
    director->Stop();
    // After a stop the director has no graph, and hands out the same null handle as a new
    // PlayableGraph.
    Expect(director->GetPlayableGraph() == PlayableGraph());

    GameObject* singer = New<GameObject>("singer");
    auto* receiver = singer->AddComponent<Singer>();
    auto* source = singer->AddComponent<AudioSource>();
    auto* band = ScriptableObject::CreateInstance<BandAsset>();
    director->Play(band);
    PlayableOutputHandle script = director->GetPlayableGraph().GetOutput(0);
    PlayableOutputHandle sound = director->GetPlayableGraph().GetOutput(1);
    Expect(!script.GetUserData() && !director->HasGenericBinding(band));
    // One binding reaches both outputs, each in its own way: the script output gets the game
    // object itself, with its Singer as receiver, and the sound output gets the AudioSource found
    // on it.
    director->SetGenericBinding(band, singer);
    Expect(script.GetUserData() == singer && static_cast<AudioPlayableOutput&>(sound).GetTarget() == source);
    Expect(script.GetNotificationReceivers()->Length() == 1 && (*script.GetNotificationReceivers())[0] == receiver);
    // Binding to null is not the same as clearing. The key remains, the sound output loses its
    // target and the receivers go, yet the user data still holds the singer.
    director->SetGenericBinding(band, nullptr);
    Expect(script.GetUserData() == singer && !static_cast<AudioPlayableOutput&>(sound).GetTarget());
    Expect(director->HasGenericBinding(band) && !director->GetGenericBinding(band));
    Expect(script.GetNotificationReceivers()->Length() == 0);
    director->ClearGenericBinding(band);
    Expect(!director->HasGenericBinding(band));

    bool isKnown = false;
    director->SetReferenceValue({7}, singer);
    // The flag tells an unknown name from one that is known but refers to nothing.
    Expect(director->GetReferenceValue({7}, isKnown) == singer && isKnown);
    director->ClearReferenceValue({7});
    Expect(!director->GetReferenceValue({7}, isKnown) && !isKnown);

    PlayableDirector* next = nullptr;
    PlayableDirector* brief = MakeDirector();
    // Replaces the handler from MakeDirector, so this director leaves no "stopped " in s_Events.
    // It is called while the director is being destroyed, destroys it once more, and makes a new
    // one, which must not be taken for the old.
    brief->stopped = [&]
    {
        Object::DestroyImmediate(brief);
        next = MakeDirector(); // often where the other was
    };
    brief->Play();
    Object::DestroyImmediate(brief);
    // Relies on the handler having run, as next is null until then.
    next->Play();
    Expect(next->GetState() == PlayState::Playing);

    director->Stop();
    BandAsset::s_DestroysOwner = true;
    // Plays the band again, as that is the last asset given. The flag goes up just for this call,
    // so that later uses of BandAsset leave their owner alone.
    director->Play();
    BandAsset::s_DestroysOwner = false;
    // The script object still exists, but what it stood for was destroyed during the last Play.
    ExpectThrows<System::NullReferenceException>([=] { director->Play(); });
}

// Besides the checks, the test gets what it needs to drive directors itself. TakeEvents returns
// the text gathered so far and empties it in one go, so each call tells only what is new.
const auto s_PlayableCalls =
    Class<void>("Game.PlayableCalls")
        .StaticMethod("CheckGraphs", &CheckGraphs)
        .StaticMethod("CheckPlayables", &CheckPlayables)
        .StaticMethod("CheckOutputs", &CheckOutputs)
        .StaticMethod("CheckSounds", &CheckSounds)
        .StaticMethod("CheckPictures", &CheckPictures)
        .StaticMethod("CheckDirector", &CheckDirector)
        .StaticMethod("MakeDirector", &MakeDirector)
        .StaticMethod("TakeEvents", [] { return std::exchange(s_Events, ""); })
        .StaticMethod("MakeAsset", []() -> PlayableAsset* { return ScriptableObject::CreateInstance<TracerAsset>(); })
        .StaticMethod("MakeFilm", []() -> PlayableAsset* { return ScriptableObject::CreateInstance<FilmAsset>(); });
} // namespace
