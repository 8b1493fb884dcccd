#include "Modules/VFX/Particles/Tests/ParticleFixture.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>

// Effects that share a batch go on as those that have one each, whatever happens to them and to the others, and their
// systems as if each had an effect of its own. In the end those that are switched off and on play as new ones do.

namespace
{
struct Change
{
    const char* name;
    int count;
    void (*apply)(VisualEffect& effect, int value);
};

constexpr Change kChanges[] = {
    {"event for more", 12,
     [](VisualEffect& effect, int value)
     {
         if (effect.GetAssetData())
             ParticleFixture::AskForMore(effect, float(value * value), Vector3f(float(value), 0.5F, 0));
     }},
    {"event to stop or play", 2,
     [](VisualEffect& effect, int value) { effect.SendEvent(FastPropertyName(value ? "OnPlay" : "OnStop"), nullptr); }},
    {"steps", 5, [](VisualEffect& effect, int value) { effect.Simulate(uint32_t(value), 1.0F / 60); }},
    {"growth", 4,
     [](VisualEffect& effect, int value)
     {
         VFXExposedValues& values = effect.GetExposedValues();
         if (values.rows.empty())
             return;
         values.rows[0].isOverridden = true;
         values.values.Set(values.rows[0].valueIndex, float(value) / 64);
     }},
    {"growth of its asset", 1, [](VisualEffect& effect, int) { effect.ResetOverride(FastPropertyName("Growth")); }},
    {"play rate", 4, [](VisualEffect& effect, int value) { effect.SetPlayRate(0.5F * float(value)); }},
    {"pause", 2, [](VisualEffect& effect, int value) { effect.SetPaused(value != 0); }},
    {"one frame more", 1, [](VisualEffect& effect, int) { effect.AdvanceOneFrame(); }},
    {"beginning anew with event", 2, [](VisualEffect& effect, int value) { effect.Reinit(value != 0); }},
    {"stored values", 1, [](VisualEffect& effect, int) { effect.RecreateData(); }},
    {"first event to stop or play", 2,
     [](VisualEffect& effect, int value)
     { effect.SetInitialEventName(FastPropertyName(value ? "OnPlay" : "OnStop")); }},
    {"switch", 2, [](VisualEffect& effect, int value) { effect.SetEnabled(value != 0); }},
    {"object's switch", 2, [](VisualEffect& effect, int value) { effect.GetGameObject().SetActive(value != 0); }},
    {"size", 3,
     [](VisualEffect& effect, int value) {
         effect.GetTransform().SetLocalScale({float(value - 1), 1, 1});
     }},
};

/// Particles of an effect.
struct Part
{
    const char* name;
    bool areSparks;
    uint32_t buffer = 0;
};

/// Each effect is played in a batch with others, and alone. If it has two systems, they also play by themselves.
constexpr int kTogether = 0, kAlone = 1, kByItself = 2, kMostWays = 4;

struct EffectStoriesTest : ParticleFixture
{
    struct Member
    {
        std::vector<VisualEffect*> effects; // one for each way
        bool isSeen = true;
    };
    struct Way
    {
        GameData::StoredObject stored;
        std::vector<Part> parts;
    };

    EffectStoriesTest()
    {
        std::ranges::generate(assetIDs, &Object::AllocateNextInstanceID);
        manager.SetMaxDeltaTime(1);
        material.SetEnableInstancingVariants(true);
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(12);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
    }

    /// Loads the assets again. As with stored assets, the new ones are known by the same numbers as the old ones.
    void LoadAssets()
    {
        for (size_t way = 0; way < ways.size(); ++way)
            MakeAsset(ways[way].stored, assetIDs[way]);
    }
    void UnloadAssets()
    {
        for (const int32_t id : assetIDs)
            if (Object* asset = Object::IDToPointer(id))
                DestroyObjectHighLevel(asset);
    }
    VisualEffect& MakeNew(int way, int place)
    {
        VisualEffect& effect = MakeEffect(*PPtr<VisualEffectAsset>(assetIDs[way]));
        effect.SetResetSeedOnPlay(false);
        effect.GetGameObject().SetLayer(way);
        effect.GetTransform().SetLocalPosition(Vector3f(float(place % 2) * 9, float(place / 2) * 9, float(place)));
        return effect;
    }
    Picture Photograph(int way)
    {
        camera.SetCullingMask(1U << way);
        RenderFrame();
        camera.SetCullingMask(~0U); // else effects of one way would be in sight in later frames, and not their partners
        return window.GetPicture();
    }

    void PlayFrame(bool bringsData)
    {
        for (Member& member : members)
            for (VisualEffect* effect : member.effects)
                if (member.isSeen && effect->GetRenderer())
                    effect->GetRenderer()->lastVisibleFrame = manager.GetFrameIndex();
        GetGfxDevice()->BeginFrame(); // without frames, the device would keep all buffers
        Frame(1.0 / 60);
        if (bringsData)
            AsyncGPUReadbackManager::Get().WaitAllRequests();
        GetGfxDevice()->EndFrame();
    }

    /// Describes what the effect has to show. With `isCalm`, it also tells the places, which the device has reported
    /// meanwhile.
    static core::string Describe(VisualEffect& effect, const Part& part, bool isCalm)
    {
        core::string text = core::Format("at %.4f, state %d", effect.GetTime(), int(effect.GetState()));
        if (!effect.HasInstance())
            return text + ", without an asset";
        const std::vector<float> words = ReadLanterns(effect, part.buffer);
        std::vector<std::array<float, 4>> particles(words.size() / 4);
        std::memcpy(particles.data(), words.data(), words.size() * sizeof(float));
        if (part.areSparks)
            std::sort(particles.begin(), particles.end()); // which place is free is a matter of chance
        for (const std::array<float, 4>& particle : particles)
            if (particle != std::array<float, 4>{})
                text += core::Format(", (%g %g %g %g)", particle[0], particle[1], particle[2], particle[3]);
        // Of the dead, the device may have told or not.
        const bool areAlive = std::ranges::any_of(particles, [](const auto& particle) { return particle[3] != 0; });
        MinMaxAABB bounds;
        if (isCalm && areAlive && effect.GetComputedBounds(FastPropertyName(part.name), bounds))
            text += core::Format(", up to %g", bounds.m_Max.x);
        return text;
    }
    std::string Compare(const ToldStory& story, const char* first, const char* second, bool isCalm = false) const
    {
        for (const Member& member : members)
            for (size_t way = 1; way < member.effects.size(); ++way)
                for (const Part& part : ways[way].parts)
                {
                    const Part& shared = *std::ranges::find(ways[0].parts, std::string_view(part.name), &Part::name);
                    const core::string one = Describe(*member.effects[0], shared, isCalm),
                                       other = Describe(*member.effects[way], part, isCalm);
                    if (one != other)
                        return story.GetText() + core::Format("%s \"%s\" of effect %d are %s\n%s they are %s\n", first,
                                                              part.name, int(&member - members.data()), one.c_str(),
                                                              way < kByItself ? second : "By themselves,",
                                                              other.c_str())
                                                     .c_str();
                }
        return "";
    }

    void ChangeOne(ToldStory& story)
    {
        const int index = story.Pick(int(members.size()));
        Member& member = members[size_t(index)];
        const Change& change = story.Pick(kChanges);
        const int value = story.Pick(change.count);
        story.Tell("effect %d: %s %d", index, change.name, value);
        for (VisualEffect* effect : member.effects)
            change.apply(*effect, value);
    }
    void ReplaceOne(ToldStory& story)
    {
        const int index = story.Pick(int(members.size()));
        const bool isCloned = story.Toss();
        story.Tell("effect %d: %s takes its place", index, isCloned ? "a clone" : "a new one");
        for (size_t way = 0; way < ways.size(); ++way)
        {
            VisualEffect*& effect = members[size_t(index)].effects[way];
            GameObject& old = effect->GetGameObject();
            effect = isCloned ? &Clone(*effect) : &MakeNew(int(way), index);
            DestroyObjectImmediate(&old);
        }
    }
    static VisualEffect& Clone(VisualEffect& effect)
    {
        return *CloneObject(effect.GetGameObject())->GetComponent<VisualEffect>();
    }

    /// An effect of one kind of particles, or two.
    Way Compose(std::vector<Part> parts)
    {
        const auto getRate = [](const Part& part) { return part.areSparks ? 100.0F : 60.0F; };
        ParticleEffect effect(getRate(parts[0]));
        for (Part& part : parts)
        {
            if (&part != &parts[0])
                effect.AddParticles(getRate(part), part.name);
            effect.GetParticles()["name"] = part.name;
            part.buffer = uint32_t(effect.bufferCount);
            part.areSparks ? AddSparks(effect) : AddLanterns(effect, material);
        }
        effect.AddEvent("OnStop", "stopSystems", 0);
        effect.infos["m_Events"][2]["stopSystems"] = effect.spawners;
        return {effect.stored, std::move(parts)};
    }
    void InventAssets(ToldStory& story)
    {
        const bool areSparks = story.Toss(), hasMore = story.Toss();
        std::vector<Part> parts = {{"Particles", areSparks}};
        if (hasMore)
            parts.push_back({"More", !areSparks});
        ways.assign(2, Compose(parts));
        for (size_t i = 0; hasMore && i < parts.size(); ++i)
            ways.push_back(Compose({parts[i]}));
        const int cullingFlags = story.Pick(4), preWarmStepCount = story.Pick(3);
        const VFXUpdateMode updateMode = story.Toss() ? kVFXDeltaTime : kVFXExactFixedTimeStep;
        for (Way& way : ways)
        {
            GameData::Field& infos = way.stored["m_Infos"];
            infos["m_CullingFlags"] = cullingFlags;
            infos["m_UpdateMode"] = updateMode;
            infos["m_PreWarmStepCount"] = preWarmStepCount;
            infos["m_InstancingMode"] =
                int(&way == &ways[kTogether] ? kVFXInstancingCustomCapacity : kVFXInstancingDisabled);
            infos["m_InstancingCapacity"] = 3;
        }
    }

    /// Changes something that concerns all effects.
    void ChangeWorld(ToldStory& story)
    {
        switch (story.Pick(5))
        {
        case 0:
            return ReplaceOne(story);
        case 1:
            story.Tell("the device loses its memory");
            return ReloadDevice();
        case 2:
            story.Tell("empty batches go");
            return manager.CleanupEmptyBatches(true);
        case 3:
            story.Tell("the asset goes and comes back");
            UnloadAssets();
            PlayFrame(true);
            return LoadAssets();
        default:
            const int index = story.Pick(int(members.size()));
            bool& isSeen = members[size_t(index)].isSeen;
            isSeen = !isSeen;
            story.Tell("effect %d is%s seen", index, isSeen ? "" : "n't");
        }
    }

    std::string Play(ToldStory& story)
    {
        story.NextStep();
        InventAssets(story);
        LoadAssets();
        members.resize(4); // one more than a batch holds
        for (int index = 0; index < int(members.size()); ++index)
            for (int way = 0; way < int(ways.size()); ++way)
                members[size_t(index)].effects.push_back(&MakeNew(way, index));

        std::string fault;
        while (fault.empty() && story.NextStep())
        {
            const int kind = story.Pick(4);
            if (kind == 0)
                ChangeWorld(story);
            else if (kind == 1)
                ChangeOne(story);
            else
            {
                const bool bringsData = story.Toss();
                story.Tell("a frame%s", bringsData ? " that brings data" : "");
                PlayFrame(bringsData);
                fault = Compare(story, "With others,", "Alone,");
            }
        }
        if (fault.empty())
            fault = CompareInTheEnd(story);
        if (fault.empty())
            fault = log.GetText();
        log.TakeText();
        for (const Member& member : members)
            for (VisualEffect* effect : member.effects)
                DestroyObjectImmediate(&effect->GetGameObject());
        members.clear();
        UnloadAssets();
        return fault;
    }
    /// Compares all effects at the end, including those that were switched off and on with their clones.
    std::string CompareInTheEnd(const ToldStory& story)
    {
        for (Member& member : members)
        {
            member.isSeen = true;
            for (VisualEffect* effect : member.effects)
            {
                effect->GetGameObject().SetActive(true);
                effect->SetEnabled(true);
                effect->SetPaused(false);
                effect->SetPlayRate(1);
            }
        }
        for (int i = 0; i < 16; ++i) // assets have come by then, and data
            PlayFrame(true);
        if (std::string fault = Compare(story, "In the end, with others,", "Alone,", true); !fault.empty())
            return fault;
        if (const Picture together = Photograph(kTogether), alone = Photograph(kAlone); !together.LooksLike(alone))
            return story.GetText() + "drawn together they look different";
        camera.SetCullingMask(1U << kTogether);
        const std::string difference = FindPipelineDifference(window.GetPicture(), window);
        camera.SetCullingMask(~0U);
        if (!difference.empty())
            return story.GetText() + difference;
        for (Member& member : members)
        {
            for (size_t way = 1; way < ways.size(); ++way)
                DestroyObjectImmediate(&member.effects[way]->GetGameObject());
            member.effects = {member.effects[0], &Clone(*member.effects[0])};
            member.effects[0]->SetEnabled(false);
            member.effects[0]->SetEnabled(true);
        }
        for (int i = 0; i < 3; ++i)
            PlayFrame(false);
        return Compare(story, "Switched off and on,", "As a clone");
    }

    int32_t assetIDs[kMostWays];
    std::vector<Way> ways;
    std::vector<Member> members;
    Camera& camera = Add<Camera>(MakeGameObject("Eye", Vector3f(9, 9, -5)));
};

void CollectNumbers(GameData::Field& field, std::vector<GameData::Field*>& numbers)
{
    if (field.kind == GameData::Field::Kind::Number)
        numbers.push_back(&field);
    if (field.kind == GameData::Field::Kind::Struct)
        for (GameData::Field& child : field.children)
            CollectNumbers(child, numbers);
    for (GameData::Field& element : field.elements)
        CollectNumbers(element, numbers);
}
} // namespace

TEST_F(EffectStoriesTest, DamagedEffectsDoNoHarm)
{
    if (GetGfxDevice()->GetRenderer() == kGfxDeviceMetal)
        GTEST_SKIP() << "the software's shaders read wherever they are told to";
    const auto play = [&](ToldStory& story) -> std::string // fails by a crash, or with memory and time that it takes
    {
        story.NextStep();
        InventAssets(story);
        std::vector<GameData::Field*> numbers[2]; // alike
        for (const int way : {kTogether, kAlone})
            for (const char* const part : {"m_Infos", "m_Systems"})
                CollectNumbers(ways[size_t(way)].stored[part], numbers[way]);
        while (story.NextStep())
        {
            const auto index = size_t(story.Pick(int(numbers[0].size())));
            const uint64_t bit = 1ULL << story.Pick(32), bits = numbers[0][index]->bits;
            const uint64_t strange[] = {0, ~0ULL, bit - 1, bit, bits ^ bit, bits * 2, bits - 1};
            numbers[0][index]->bits = numbers[1][index]->bits = story.Pick(strange);
        }
        LoadAssets();
        VisualEffect* const effects[] = {&MakeNew(kTogether, 0), &MakeNew(kTogether, 1), &MakeNew(kAlone, 2)};
        for (int frame = 0; frame < 4; ++frame)
        {
            for (VisualEffect* effect : effects)
                if (effect->GetAssetData())
                    AskForMore(*effect, 10);
            PlayFrame(true);
            RenderFrame();
        }
        for (VisualEffect* effect : effects)
            DestroyObjectImmediate(&effect->GetGameObject());
        UnloadAssets();
        manager.CleanupEmptyBatches(true);
        log.TakeText();
        return "";
    };
    TellStories({.count = 60, .length = 6}, play);
}

TEST_F(EffectStoriesTest, EffectsInABatchPlayAsAlone)
{
    TellStories({.count = 10, .length = 30}, [&](ToldStory& story) { return Play(story); });
}

TEST_F(EffectStoriesTest, EventsOfTheGraphicsCardComeOnce)
{
    const GameData::StoredObject stored = MakeParents().stored;
    const auto play = [&](ToldStory& story) -> std::string
    {
        VisualEffectAsset& asset = MakeAsset(stored);
        VisualEffect& effect = MakeEffect(asset);
        std::string fault;
        while (fault.empty() && story.NextStep())
        {
            const int kind = story.Pick(8);
            if (kind == 0)
            {
                story.Tell("the device loses its memory");
                ReloadDevice();
            }
            else if (kind < 4)
            {
                const Change& change = story.Pick(kChanges);
                const int value = story.Pick(change.count);
                story.Tell("%s %d", change.name, value);
                change.apply(effect, value);
            }
            else
            {
                const bool isSeen = story.Pick(4) > 0;
                story.Tell("a frame%s", isSeen ? "" : ", unseen");
                if (isSeen && effect.GetRenderer())
                    effect.GetRenderer()->lastVisibleFrame = manager.GetFrameIndex();
                Frame(1.0 / 60);
                if (!effect.HasInstance())
                    continue;
                const uint32_t told = ReadFirstWord(effect, 2), born = ReadFirstWord(effect, 1);
                if (told != born)
                    fault =
                        story.GetText() + std::to_string(told) + " events have " + std::to_string(born) + " children";
            }
        }
        DestroyObjectImmediate(&effect.GetGameObject());
        DestroyObjectHighLevel(&asset);
        manager.CleanupEmptyBatches(true);
        return fault + log.TakeText();
    };
    TellStories({.count = 60, .length = 25}, play);
}
