#include "Modules/VFX/Particles/Tests/ParticleFixture.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>

// Effects that share a batch go on as those that have one each, whatever happens to them and to the others. In the end
// those that are switched off and on play as new ones do.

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
};

/// Each effect is played twice: in a batch with others, and alone.
constexpr int kTogether = 0, kAlone = 1, kWays = 2;

struct EffectStoriesTest : ParticleFixture
{
    struct Member
    {
        VisualEffect* effects[kWays];
        bool isSeen = true;
    };

    EffectStoriesTest()
    {
        manager.SetMaxDeltaTime(1);
        material.SetEnableInstancingVariants(true);
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(12);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
    }

    /// Loads the assets again. As with stored assets, the new ones are known by the same numbers as the old ones.
    void LoadAssets(const GameData::StoredObject& stored)
    {
        for (int way = 0; way < kWays; ++way)
        {
            GameData::StoredObject own = stored;
            own["m_Infos"]["m_InstancingMode"] =
                int(way == kAlone ? kVFXInstancingDisabled : kVFXInstancingCustomCapacity);
            own["m_Infos"]["m_InstancingCapacity"] = 3;
            MakeAsset(own, assetIDs[way]);
        }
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
        Frame(1.0 / 60);
        if (bringsData)
            AsyncGPUReadbackManager::Get().WaitAllRequests();
    }

    /// Describes what the effect has to show. With `isCalm`, it also tells the places, which the device has reported
    /// meanwhile.
    core::string Describe(VisualEffect& effect, bool isCalm) const
    {
        core::string text = core::Format("at %.4f, state %d", effect.GetTime(), int(effect.GetState()));
        if (!effect.HasInstance())
            return text + ", without an asset";
        const std::vector<float> words = ReadLanterns(effect);
        std::vector<std::array<float, 4>> particles(words.size() / 4);
        std::memcpy(particles.data(), words.data(), words.size() * sizeof(float));
        if (areSparks)
            std::sort(particles.begin(), particles.end()); // which place is free is a matter of chance
        for (const std::array<float, 4>& particle : particles)
            if (particle != std::array<float, 4>{})
                text += core::Format(", (%g %g %g %g)", particle[0], particle[1], particle[2], particle[3]);
        // Of the dead, the device may have told or not.
        const bool areAlive = std::ranges::any_of(particles, [](const auto& particle) { return particle[3] != 0; });
        MinMaxAABB bounds;
        if (isCalm && areAlive && effect.GetComputedBounds(FastPropertyName("Particles"), bounds))
            text += core::Format(", up to %g", bounds.m_Max.x);
        return text;
    }
    std::string Compare(const ToldStory& story, const char* first, const char* second, bool isCalm = false) const
    {
        for (const Member& member : members)
        {
            const core::string one = Describe(*member.effects[0], isCalm), other = Describe(*member.effects[1], isCalm);
            if (one != other)
                return story.GetText() + core::Format("%s effect %d is %s\n%s it is %s\n", first,
                                                      int(&member - members.data()), one.c_str(), second, other.c_str())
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
        for (int way = 0; way < kWays; ++way)
        {
            VisualEffect*& effect = members[size_t(index)].effects[way];
            GameObject& old = effect->GetGameObject();
            effect = isCloned ? &Clone(*effect) : &MakeNew(way, index);
            DestroyObjectImmediate(&old);
        }
    }
    static VisualEffect& Clone(VisualEffect& effect)
    {
        return *CloneObject(effect.GetGameObject())->GetComponent<VisualEffect>();
    }

    GameData::StoredObject InventAsset(ToldStory& story)
    {
        areSparks = story.Toss();
        ParticleEffect stored = areSparks ? sparks : lanterns;
        stored.AddEvent("OnStop", "stopSystems", 0);
        stored.infos["m_CullingFlags"] = story.Pick(4);
        stored.infos["m_UpdateMode"] = story.Toss() ? kVFXDeltaTime : kVFXExactFixedTimeStep;
        stored.infos["m_PreWarmStepCount"] = story.Pick(3);
        return stored.stored;
    }

    /// Changes something that concerns all effects.
    void ChangeWorld(ToldStory& story, const GameData::StoredObject& stored)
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
            return LoadAssets(stored);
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
        const GameData::StoredObject stored = InventAsset(story);
        LoadAssets(stored);
        members.resize(4); // one more than a batch holds
        for (int index = 0; index < int(members.size()); ++index)
            for (int way = 0; way < kWays; ++way)
                members[size_t(index)].effects[way] = &MakeNew(way, index);

        std::string fault;
        while (fault.empty() && story.NextStep())
        {
            const int kind = story.Pick(4);
            if (kind == 0)
                ChangeWorld(story, stored);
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
        for (Member& member : members)
        {
            DestroyObjectImmediate(&member.effects[1]->GetGameObject());
            member.effects[1] = &Clone(*member.effects[0]);
            member.effects[0]->SetEnabled(false);
            member.effects[0]->SetEnabled(true);
        }
        for (int i = 0; i < 3; ++i)
            PlayFrame(false);
        return Compare(story, "Switched off and on,", "As a clone");
    }

    const int32_t assetIDs[kWays] = {Object::AllocateNextInstanceID(), Object::AllocateNextInstanceID()};
    const ParticleEffect sparks = MakeSparks(100), lanterns = MakeLanterns();
    std::vector<Member> members;
    bool areSparks = false;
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
    const auto play = [&](ToldStory& story) -> std::string // fails by a crash, or with memory and time that it takes
    {
        story.NextStep();
        GameData::StoredObject stored = InventAsset(story);
        std::vector<GameData::Field*> numbers;
        for (const char* const part : {"m_Infos", "m_Systems"})
            CollectNumbers(stored[part], numbers);
        while (story.NextStep())
        {
            GameData::Field& number = *numbers[size_t(story.Pick(int(numbers.size())))];
            const uint64_t bit = 1ULL << story.Pick(32);
            const uint64_t strange[] = {0, ~0ULL, bit - 1, bit, number.bits ^ bit, number.bits * 2, number.bits - 1};
            number.bits = story.Pick(strange);
        }
        LoadAssets(stored);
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
