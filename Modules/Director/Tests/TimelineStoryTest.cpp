#include "GameData/AnimatorController.h"
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"
#include "Modules/Director/PlayableDirector.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TemporaryFolder.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
constexpr int kTrackCount = 3, kSceneCount = 4, kFigureCount = 2;
constexpr double kLength = 5;

/// One clip of a track. It overlaps its neighbours, and fades over to them meanwhile.
struct Scene
{
    PPtr<AnimationClip> clip; ///< stored
    double start, end;
    double clipIn; ///< where the clip begins
    double speed;
};

/// A timeline as authors make them: clips in tracks, each for an object of the scene. There is no time without a clip.
class Film
{
public:
    Film(ToldStory& story, const TemporaryFolder& folder);
    ~Film();

    /// Builds the timeline below the playable that the asset has made.
    void Build(Playable& root) const;
    /// Clips follow the time of all.
    void PrepareFrame(Playable& root) const;
    void UnloadClip(int choice) const { UnloadAsset(m_Scenes[choice % kTrackCount][choice % kSceneCount].clip); }

    MonoBehaviour* asset;
    GameObject* tracks[kTrackCount]; ///< whatever it is: outputs refer to it
    static inline const Film* s_Shown = nullptr;

private:
    Scene m_Scenes[kTrackCount][kSceneCount];
};

Film::Film(ToldStory& story, const TemporaryFolder& folder)
    : asset(static_cast<MonoBehaviour*>(
          GetCachedPtrFromScriptingWrapper(TestScripts::RunScript("Game.PlayableCalls", "MakeFilm"))))
{
    s_Shown = this;
    static int s_Count;
    const std::string fileName = "film " + std::to_string(++s_Count);
    GameData::SerializedFile file;
    for (int i = 0; i < kTrackCount; ++i)
    {
        tracks[i] = &GameObjectSystem::MakeGameObject("track", Vector3f::kZero);
        double end = 0;
        for (Scene& scene : m_Scenes[i])
        {
            const double start = std::max(0.0, end - 0.23 * story.Pick(4));
            end = &scene == std::end(m_Scenes[i]) - 1 ? kLength + 1 : end + 0.41 + 0.37 * story.Pick(4);
            auto* clip = CreateEngineObject<AnimationClip>();
            AddStoryCurves(*clip, story, true);
            clip->GenerateMuscleClip();
            file.Add(TakeStored(*clip));
            DestroyObjectImmediate(clip);
            scene = {{}, start, end, 0.19 * story.Pick(3), story.Pick({1.0, 1.0, 0.5, 2.0})};
            story.Tell("track %d: a clip from %g to %g, begins at %g, speed %g", i, start, end, scene.clipIn,
                       scene.speed);
        }
    }
    folder.Write(fileName, file.Bytes());
    int32_t id = 0;
    for (auto& track : m_Scenes)
        for (Scene& scene : track)
            scene.clip = GetStoredAsset<AnimationClip>(fileName.c_str(), ++id);
}

Film::~Film()
{
    for (const auto& track : m_Scenes)
        for (const Scene& scene : track)
            DestroyObjectImmediate(scene.clip);
    for (GameObject* track : tracks)
        DestroyObjectImmediate(track);
    DestroyObjectImmediate(asset);
}

void Film::Build(Playable& root) const
{
    PlayableGraph& graph = *root.GetGraph();
    root.SetPassthrough(true);
    root.SetInputCount(kTrackCount);
    root.SetOutputCount(kTrackCount);
    for (int i = 0; i < kTrackCount; ++i)
    {
        auto& mixer = graph.CreatePlayable<AnimationMixerPlayable>();
        mixer.SetInputCount(kSceneCount);
        for (int j = 0; j < kSceneCount; ++j)
        {
            AnimationClipPlayable& clip = AnimatorSystem::MakePlayable(graph, *m_Scenes[i][j].clip);
            clip.Pause();
            Playable::Connect(&clip, &mixer, 0, j);
        }
        Playable::Connect(&mixer, &root, 0, i);
        root.SetInputWeight(i, 1);
        auto& output = graph.CreateOutput<AnimationPlayableOutput>();
        output.SetReferenceObject(tracks[i]);
        output.SetSourcePlayable(&root, i);
    }
}

void Film::PrepareFrame(Playable& root) const
{
    const double time = root.GetTime();
    for (int i = 0; i < kTrackCount; ++i)
    {
        Playable& mixer = *root.GetInput(i);
        float weights[kSceneCount] = {}, sum = 0;
        for (int j = 0; j < kSceneCount; ++j)
        {
            const Scene& scene = m_Scenes[i][j];
            Playable& clip = *mixer.GetInput(j);
            if (time < scene.start || time >= scene.end)
            {
                clip.Pause();
                continue;
            }
            if (clip.GetPlayState() == kPlayStatePaused)
                clip.SetTime(scene.clipIn);
            clip.Play();
            clip.SetTime(scene.clipIn + (time - scene.start) * scene.speed);
            weights[j] = float(std::min(time - scene.start, scene.end - time) + 0.01);
            sum += weights[j];
        }
        for (int j = 0; j < kSceneCount; ++j)
            mixer.SetInputWeight(j, weights[j] / sum);
    }
}

struct OwnedGameObject
{
    explicit OwnedGameObject(GameObject& root) : root(root) {}
    OwnedGameObject(const OwnedGameObject&) = delete;
    ~OwnedGameObject() { DestroyObjectImmediate(&root); }

    GameObject& root;
};

/// A director, and whom it moves.
class Stage : public OwnedGameObject
{
public:
    explicit Stage(GameObject& root)
        : OwnedGameObject(root)
        , director(*root.GetComponent<PlayableDirector>())
        , figures{StoryFigure(GetFigure(root, 0)), StoryFigure(GetFigure(root, 1))}
    {
    }
    /// It has opened, and stands still.
    explicit Stage(const Film& film) : Stage(Make()) { director.SetPlayableAsset(film.asset); }

    void Bind(const GameObject* track, int figure) const
    {
        Bind(track, figure == -1 ? nullptr : figures[figure].root.GetComponent<Animator>());
    }
    void Bind(const GameObject* track, Object* target) const { director.SetGenericBinding(track, target, &exception); }

    PlayableDirector& director;
    const StoryFigure figures[kFigureCount];
    static inline ScriptingExceptionPtr exception = nullptr;

private:
    static GameObject& GetFigure(const GameObject& root, uint32_t i)
    {
        return root.GetTransform()->GetChild(i).GetGameObject();
    }
    static GameObject& Make()
    {
        GameObject& root = GameObjectSystem::MakeGameObject("stage", Vector3f::kZero);
        for (int i = 0; i < kFigureCount; ++i)
        {
            GameObject& figure = StoryFigure::Make();
            figure.GetTransform()->SetParent(root.GetTransform());
            AnimatorSystem::Add<Animator>(figure);
        }
        AnimatorSystem::Add<PlayableDirector>(root).SetPlayOnAwake(false);
        root.GetComponent<PlayableDirector>()->Stop();
        return root;
    }
};

/// The life that figures lead on their own: they play a clip, on and on.
class Life
{
public:
    explicit Life(ToldStory& story)
    {
        AddStoryCurves(m_Clip, story, true);
        m_Clip.GenerateMuscleClip();
        const_cast<ClipMuscleConstant*>(m_Clip.GetMuscleClip())->m_LoopTime = true;
        AnimationEvent event;
        event.functionName = "OnStep";
        event.time = 0.07F;
        m_Clip.AddEvent(event);
        ReadStored(m_Controller, GameData::AnimatorController(
                                     {.stateMachines = {{.states = {{.name = "Live", .motions = {{{.clip = 0}}}}}}},
                                      .clips = {{m_Clip.GetInstanceID()}}}));
    }
    ~Life()
    {
        DestroyObjectImmediate(&m_Controller);
        DestroyObjectImmediate(&m_Clip);
    }

    /// The events that the figure hears.
    const int64_t& Give(const StoryFigure& figure) const
    {
        auto* animator = figure.root.GetComponent<Animator>();
        if (!animator)
            animator = &AnimatorSystem::Add<Animator>(figure.root);
        animator->SetRuntimeAnimatorController(&m_Controller);
        return AnimatorSystem::GetField<int64_t>(AnimatorSystem::AddScript(figure.root, "Game.ClipListener"), "heard");
    }

private:
    AnimationClip& m_Clip = *CreateEngineObject<AnimationClip>();
    AnimatorController& m_Controller = *CreateEngineObject<AnimatorController>();
};

struct Change
{
    const char* name;
    void (*apply)(const Stage& stage, int choice);
    bool switchesOff = false; ///< the figures, too
};
const Change kChanges[] = {
    {"wait", [](const Stage&, int) {}},
    {"play", [](const Stage& stage, int) { stage.director.Play(&Stage::exception); }},
    {"play", [](const Stage& stage, int) { stage.director.Play(&Stage::exception); }},
    {"pause", [](const Stage& stage, int) { stage.director.Pause(); }},
    {"resume", [](const Stage& stage, int) { stage.director.Resume(); }},
    {"stop", [](const Stage& stage, int) { stage.director.Stop(); }},
    {"time", [](const Stage& stage, int choice) { stage.director.SetTime(0.27 * (choice % 19)); }},
    {"time", [](const Stage& stage, int choice) { stage.director.SetTime(0.27 * (choice % 19)); }},
    {"wrap mode",
     [](const Stage& stage, int choice) { stage.director.SetWrapMode(choice % 2 ? kTimeWrapHold : kTimeWrapLoop); }},
    {"disable for",
     [](const Stage& stage, int choice)
     {
         stage.director.SetEnabled(false);
         for (int i = choice % 3; i > 0; --i)
             AnimatorSystem::RunFrame();
         stage.director.SetEnabled(true);
     }},
    {"switch off for",
     [](const Stage& stage, int choice)
     {
         stage.root.SetActive(false);
         for (int i = choice % 3; i > 0; --i)
             AnimatorSystem::RunFrame();
         stage.root.SetActive(true);
     },
     true},
    {"rebuild", [](const Stage& stage, int) { stage.director.RebuildGraph(&Stage::exception); }},
    {"clock", [](const Stage& stage, int choice)
     { stage.director.SetTimeUpdateMode(choice % 2 ? kGameTime : kUnscaledGameTime); }},
    {"unload clip",
     [](const Stage& stage, int choice)
     {
         const bool wasShown = stage.director.GetGraphHandle().IsValid();
         Film::s_Shown->UnloadClip(choice);
         EXPECT_EQ(stage.director.GetGraphHandle().IsValid(), wasShown);
     }},
};

struct TimelineStoryTest : testing::Test, AnimatorSystem
{
    TimelineStoryTest()
    {
        scripting_add_internal_call(
            "Game.FilmAsset::Build", +[](const PlayableHandle* root) { Film::s_Shown->Build(*root->Get()); });
        scripting_add_internal_call("Game.PlayableTracer::Call", &OnCall);
    }

    static void OnCall(ScriptingObjectPtr, const char* method, const PlayableHandle* playable, const ScriptFrameInfo*,
                       ScriptingObjectPtr)
    {
        if (std::string_view(method) == "PrepareFrame")
            Film::s_Shown->PrepareFrame(*playable->Get());
    }

    /// Shows its present time.
    static void Show(const Stage& stage)
    {
        if (!stage.director.GetGraphHandle().IsValid())
            stage.director.Evaluate(&Stage::exception);
        GetDirectorManager().EvaluateNow(*stage.director.GetGraphHandle().Get(), 0);
    }
    /// Whoever has no track stays as it was when it lost it.
    static std::string Compare(const Stage& expected, const Stage& stage, const int (&bindings)[kTrackCount])
    {
        for (int i = 0; i < kFigureCount; ++i)
        {
            if (!contains(bindings, i))
                continue;
            const std::string difference = StoryPose(expected.figures[i]).Compare(StoryPose(stage.figures[i]));
            if (!difference.empty())
                return "of figure " + std::to_string(i) + " " + difference;
        }
        return "";
    }

    CapturedLog log;
};
} // namespace

/// Whatever has happened before.
TEST_F(TimelineStoryTest, EachMomentLooksTheSame)
{
    TellStories({.count = 200, .length = 20},
                [this](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Film film(story, folder);
                    const Stage stage(film);
                    int bindings[kTrackCount];
                    const auto bind = [&](int track, int figure)
                    {
                        bindings[track] = figure;
                        stage.Bind(film.tracks[track], figure);
                    };
                    for (int i = 0; i < kTrackCount; ++i)
                        bind(i, i % kFigureCount);
                    while (story.NextStep())
                    {
                        const Change& change = story.Pick(kChanges);
                        const int choice = story.Pick(1000);
                        if (story.Pick(5) == 0)
                        {
                            const int track = story.Pick(kTrackCount), figure = story.Pick(kFigureCount + 1) - 1;
                            story.Tell("track %d is for %d", track, figure);
                            bind(track, figure);
                        }
                        story.Tell("%s %d", change.name, choice);
                        change.apply(stage, choice);
                        for (int frames = story.Pick(4); frames >= 0; --frames)
                            RunFrame();
                        if (!stage.director.GetGraphHandle().IsValid())
                            continue;
                        if (!stage.director.IsPlaying())
                            Show(stage);
                        const double time = stage.director.GetTime();
                        const Stage fresh(film);
                        for (int i = 0; i < kTrackCount; ++i)
                            fresh.Bind(film.tracks[i], bindings[i]);
                        const Stage clone(*CloneObject(stage.root));
                        for (const Stage* other : {&fresh, &clone})
                        {
                            other->director.SetWrapMode(kTimeWrapHold); // the end of a loop is its beginning, too
                            other->director.SetTime(time);
                            Show(*other);
                            const std::string difference = Compare(*other, stage, bindings);
                            if (!difference.empty())
                                return "at " + std::to_string(time) + ", beside a " +
                                       (other == &clone ? "clone, " : "new one, ") + difference;
                        }
                    }
                    return "";
                });
}

/// Whoever has a controller of its own does what that says once all films are over, as if there had been none.
TEST_F(TimelineStoryTest, FiguresGoOnWithTheirOwnLives)
{
    TellStories({.count = 200, .length = 15},
                [this](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Film film(story, folder);
                    const Life life(story);
                    const Stage stage(film);
                    const StoryFigure calm;
                    const int64_t &heardByCalm = life.Give(calm), &heard = life.Give(stage.figures[0]);
                    stage.Bind(film.tracks[0], 0);
                    const Stage other(film); // it moves the same figure
                    other.Bind(film.tracks[1], stage.figures[0].root.GetComponent<Animator>());
                    std::string difference;
                    while (story.NextStep() && difference.empty())
                    {
                        const Change& change = story.Pick(kChanges);
                        const int choice = story.Pick(1000);
                        const bool isOther = story.Pick(3) == 0;
                        story.Tell("%s %s %d", isOther ? "the other one:" : "", change.name, choice);
                        if (change.switchesOff && !isOther) // then it begins anew
                            continue;
                        change.apply(isOther ? other : stage, choice);
                        for (int frames = story.Pick(4); frames >= 0; --frames)
                            RunFrame();
                        if (!stage.director.GetGraphHandle().IsValid() && !other.director.GetGraphHandle().IsValid())
                            difference = StoryPose(calm).Compare(StoryPose(stage.figures[0]));
                        if (heard != heardByCalm)
                            difference = "hears other events";
                    }
                    return difference;
                });
}
