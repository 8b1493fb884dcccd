/*
 * Checks how spawners count time and loops, what each kind of task spawns, how events reach
 * spawners, which descriptions are refused and how scripts take part. VFXSpawnerStateTest drives a
 * state by itself. The other tests describe an effect in a StoredEffect, make an asset and an
 * effect of it, run frames and read the spawn counts from the CPU buffers of the batch. Several
 * also compare the whole text of the log, so whatever is logged besides makes them fail.
 */
#include "GameData/StoredEffect.h"
#include "Modules/VFX/Spawners/VFXSpawnerState.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Runtime/Mono/MonoScript.h"
#include "Tests/Support/ScriptingSystem.h"

#include <cmath>

using GameData::StoredEffect;

namespace
{
struct VFXSpawnerTest : testing::Test, EffectSystem, TestScripts
{
    VFXSpawnerTest()
    {
        // The tests run frames of up to half a second, which must reach the spawners uncut for the
        // counts to come out.
        manager.SetMaxDeltaTime(1);
        // Drops what was logged during set-up, so that tests see only their own text.
        log.TakeText();
    }

    /// A spawner that plays with the effect. It writes into the second buffer; the first is that of events.
    static GameData::Field& AddSpawner(StoredEffect& effect)
    {
        // The number of systems before the new one is added is the index of the new one, by which
        // the events below name it.
        const int system = int(effect.stored["m_Systems"].Size());
        GameData::Field& spawner = effect.AddSystem(kVFXSystemSpawner, "Sparks");
        StoredEffect::Map(spawner["buffers"], "spawner_output", effect.AddRecords());
        effect.AddEvent("OnPlay", "playSystems", uint32_t(system));
        effect.AddEvent("OnStop", "stopSystems", uint32_t(system));
        return spawner;
    }
    static float GetSpawnCount(VisualEffect& effect, uint32_t buffer = 1)
    {
        // The count is the first word of the effect's record. The slot picks the record, so
        // effects that share a batch are told apart.
        float count;
        std::memcpy(&count, effect.GetInstance().batch->GetCPUBuffers()[buffer].GetRecord(effect.GetInstance().slot),
                    sizeof(count));
        return count;
    }
    /// Returns how many particles are spawned in each of some frames.
    std::vector<float> Count(VisualEffect& effect, int frames, float delta)
    {
        std::vector<float> counts;
        for (int i = 0; i < frames; ++i)
        {
            // Each count is read right after its frame, since the next frame writes a new one.
            Frame(delta);
            counts.push_back(GetSpawnCount(effect));
        }
        return counts;
    }
};

/// Each update's loop state, with "!" where a loop is new, then the number of loops.
std::string DescribeLoops(const VFXSpawnerLoopSettings& settings, float delta, int updates)
{
    VFXSpawnerState state(0, kMemDefault);
    state.Start(settings);
    std::string text;
    for (int i = 0; i < updates; ++i)
    {
        // The state is described between the two calls: BeginUpdate settles the state for this
        // update, and AdvanceTime then lets its time pass.
        state.BeginUpdate(settings, delta);
        text += std::to_string(state.GetLoopState()) + (state.IsNewLoop() ? "!" : "");
        state.AdvanceTime();
    }
    return text + " " + std::to_string(state.loopIndex);
}
} // namespace

TEST(VFXSpawnerStateTest, GoesRound)
{
    // The default settings have neither a last loop nor an end of the first: after 300 seconds it
    // is still loop 0.
    const VFXSpawnerLoopSettings forEver;
    EXPECT_EQ(DescribeLoops(forEver, 100, 3), "2!22 0");
    // At 0.6 seconds an update, a loop of 1 second is over after two (1.2), so the third update
    // begins the second loop and the fifth finds both done.
    EXPECT_EQ(DescribeLoops({.loopCount = 2, .loopDuration = 1}, 0.6F, 5), "2!22!20 2");
    // Without a duration each update is a whole loop, so three loops fill three updates and the
    // fourth shows 0.
    EXPECT_EQ(DescribeLoops({.loopCount = 3, .loopDuration = 0}, 0.6F, 4), "1!1!1!0 3"); // and has an end
    // One second each for the delay before, the loop and the delay after gives 1, 2 and 3, then 0
    // for the end.
    EXPECT_EQ(DescribeLoops({.loopCount = 1, .loopDuration = 1, .delayBeforeLoop = 1, .delayAfterLoop = 1}, 1, 4),
              "1!230 1");
    // A negative delay isn't over even after 100 seconds, so no loop is counted.
    EXPECT_EQ(DescribeLoops({.delayBeforeLoop = -1}, 100, 2), "1!1 0");
    // At 30 frames a second a loop of 0.1 seconds takes 3 updates, so 30 updates must complete 10
    // loops. Added up in floats, the deltas may fall just short of the duration; one extra update
    // per loop would give a lower count.
    for (const float rate : {30.0F, 50.0F, 60.0F}) // loops that end with a frame take no other one
        for (const float duration : {0.1F, 0.2F, 0.3F, 1.0F, 2.0F})
            EXPECT_TRUE(DescribeLoops({.loopDuration = duration}, 1 / rate, int(std::lround(duration * rate * 10)))
                            .ends_with(" 10"))
                << rate << ' ' << duration;
}

TEST_F(VFXSpawnerTest, SpawnsAsItsTasksSay)
{
    // Makes an effect with a single task and returns its counts for five frames of a quarter
    // second. Each value is a pair of a name and a function that adds the value to the effect,
    // since its index exists only once this StoredEffect holds it.
    const auto count = [&](uint32_t task, auto... values)
    {
        StoredEffect stored;
        GameData::Field& spawner = AddSpawner(stored);
        GameData::Field& mappings = StoredEffect::AddTask(spawner, task)["values"];
        (StoredEffect::Map(mappings, values.first, values.second(stored)), ...);
        return Count(MakeEffect(MakeAsset(stored.stored)), 5, 0.25F);
    };
    const auto number = [](float value) { return [=](StoredEffect& effect) { return effect.AddFloat(value); }; };
    // A range with equal ends leaves one possible value, so that counts can be compared exactly.
    const auto exactly = [](float value)
    { return [=](StoredEffect& effect) { return effect.AddRange(value, value); }; };
    const auto flag = [](bool value) { return [=](StoredEffect& effect) { return effect.AddBool(value); }; };
    using std::pair, std::vector;
    // What is left of a particle goes into the next update, though not into the first two: a loop began there.
    EXPECT_EQ(count(kVFXTaskConstantRate, pair("Rate", number(10))), (vector{2.5F, 3.0F, 2.5F, 3.0F, 2.5F}));
    // Five zeros: a disabled task adds nothing.
    EXPECT_EQ(count(kVFXTaskConstantRate, pair("Rate", number(10)), pair("_vfx_enabled", flag(false))),
              (vector<float>(5)));
    // The third frame begins at 0.5 seconds, when the delay is over; the shot falls there and
    // isn't repeated.
    EXPECT_EQ(count(kVFXTaskSingleShot, pair("Count", exactly(20)), pair("Delay", exactly(0.5F))),
              (vector{0.0F, 0.0F, 20.0F, 0.0F, 0.0F}));
    // The first shot waits for a whole period, so shots fall into the frames that begin at 0.5 and
    // 1.0 seconds.
    EXPECT_EQ(count(kVFXTaskPeriodicShots, pair("nb", exactly(5)), pair("period", exactly(0.5F))),
              (vector{0.0F, 0.0F, 5.0F, 0.0F, 5.0F}));
    // The number is a rate here: 8 a second over 0.25 seconds gives 2 in each of the five frames.
    EXPECT_EQ(count(kVFXTaskVariableRate, pair("nb", exactly(8)), pair("period", exactly(0.5F))),
              (vector<float>(5, 2)));
    EXPECT_EQ(count(kVFXTaskSingleShot, pair("Count", exactly(20))), (vector<float>(5))); // lacks a value
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXSpawnerTest, TakesAttributesOfEvents)
{
    StoredEffect stored;
    GameData::Field& spawner = AddSpawner(stored);
    StoredEffect::Map(StoredEffect::AddTask(spawner, kVFXTaskConstantRate)["values"], "Rate", stored.AddFloat(4));
    // The second spawner plays when the first has spawned something.
    GameData::Field& second = stored.AddSystem(kVFXSystemSpawner, "Smoke");
    // Buffer 1 is the output of the first spawner, so its count acts as the OnPlay of the second.
    StoredEffect::Map(second["buffers"], "spawner_input_OnPlay", 1);
    StoredEffect::Map(second["buffers"], "spawner_output", stored.AddRecords());
    StoredEffect::Map(StoredEffect::AddTask(second, kVFXTaskConstantRate)["values"], "Rate", stored.AddFloat(8));

    VisualEffectAsset& asset = MakeAsset(stored.stored);
    MakeEffect(asset);
    VisualEffect& effect = MakeEffect(asset); // the second one of a batch
    // With slot 1, a mix-up of records between the effects of a batch would show.
    ASSERT_EQ(effect.GetInstance().slot, 1u);
    ASSERT_EQ(effect.GetSystems().size(), 2u);
    Frame(0);
    auto* const attribute = NewWithLabel<VFXEventAttribute>(kMemDefault, kMemDefault);
    attribute->InitFromAsset(asset);
    attribute->Set(FastPropertyName("position"), Vector3f(1, 2, 3));
    effect.SendEvent(FastPropertyName("OnPlay"), attribute);
    // The test gives up its reference before the frame that handles the event, so the effect has
    // to keep what it needs.
    attribute->Release();
    // 4 a second over 0.125 seconds makes half a particle, which isn't enough to start the second
    // spawner.
    EXPECT_EQ(Count(effect, 1, 0.125F), std::vector{0.5F});
    EXPECT_EQ(GetSpawnCount(effect, 2), 0);
    // The half that was left and 4 * 0.25 make 1.5. This passes one particle, so the second
    // spawner starts in the same frame and adds 8 * 0.25 = 2.
    EXPECT_EQ(Count(effect, 1, 0.25F), std::vector{1.5F}); // and the second plays
    EXPECT_EQ(GetSpawnCount(effect, 2), 2);

    const auto getPosition = [&](const char* system)
    {
        VFXSpawnerState copy(0, kMemDefault);
        ScriptingExceptionPtr exception = nullptr;
        EXPECT_TRUE(effect.GetSpawnSystemInfo(FastPropertyName(system), copy, &exception));
        return copy.GetEventAttribute().Get<Vector3f>(FastPropertyName("position"));
    };
    EXPECT_EQ(getPosition("Sparks"), Vector3f(1, 2, 3));
    // No event with attributes was sent to this spawner; the position came to it through the
    // record of the first.
    EXPECT_EQ(getPosition("Smoke"), Vector3f(1, 2, 3));

    effect.SendEvent(FastPropertyName("OnStop"), nullptr);
    EXPECT_EQ(Count(effect, 2, 0.25F), (std::vector{0.0F, 0.0F}));
}

TEST_F(VFXSpawnerTest, RefusesWrongDescriptions)
{
    // Makes an effect whose spawner has one buffer and one task, expects it to end up without
    // systems, and returns what was logged.
    const auto describe = [&](const char* buffer, int index, uint32_t task)
    {
        StoredEffect stored;
        GameData::Field& spawner = stored.AddSystem(kVFXSystemSpawner, "Sparks");
        StoredEffect::Map(spawner["buffers"], buffer, index);
        StoredEffect::AddTask(spawner, task);
        EXPECT_TRUE(MakeEffect(MakeAsset(stored.stored)).GetSystems().empty());
        return log.TakeText();
    };
    EXPECT_EQ(describe("output", 0, kVFXTaskConstantRate), "Unexpected buffer output : output\n");
    // No records were added here, so the buffer of events is the only one and 0 the only index in
    // range.
    EXPECT_EQ(describe("spawner_output", 9, kVFXTaskConstantRate), "BufferMapping is out of range : 9 (max 1)\n");
    // The input itself is in order, but a spawner must have an output.
    EXPECT_EQ(describe("spawner_input_OnPlay", 0, kVFXTaskConstantRate),
              "Unable to retrieve expected spawner_output\n");
    EXPECT_EQ(describe("spawner_output", 0, kVFXTaskInitialize), "Unexpected task in spawner at : 0\n");
}

TEST_F(VFXSpawnerTest, IsPlayedByScripts)
{
    MonoScript& script = *MakeObject<MonoScript>();
    script.Init(FindGameClass("Game.Fountain"));
    script.AwakeFromLoad(kAwakeDefault);
    StoredEffect stored;
    GameData::Field& spawner = AddSpawner(stored);
    GameData::Field& task = StoredEffect::AddTask(spawner, kVFXTaskScriptCallback);
    task["processor"] = GameData::ObjectRef{script.GetInstanceID(), 0};
    StoredEffect::Map(task["values"], "Height", stored.AddFloat(7));
    // Whatever is spawned is told to the game.
    StoredEffect::Map(stored.AddSystem(kVFXSystemOutputEvent, "Told")["buffers"], "spawner_input", 1);

    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    // Has to come before the first frame, or the game would miss the first events.
    RunScript("Game.FountainChecks", "Listen");
    // The script sets the count itself from its Height, so the length of the frame plays no part.
    EXPECT_EQ(Count(effect, 2, 0.5F), (std::vector{7.0F, 7.0F}));
    effect.SendEvent(FastPropertyName("OnStop"), nullptr);
    // Even a frame of no length handles the stop, and the 7 still in the buffer is told once more.
    Frame(0);
    EXPECT_EQ(log.TakeText(), "plays\nTold 7\nTold 7\nstops\nTold 7\n");
    RunScript("Game.FountainChecks", "AskState");
    effect.Reinit(false); // the script has kept what it was given
    // Destroying the task cleared the pointers in the objects that the script kept; using them
    // must leave the log empty.
    RunScript("Game.FountainChecks", "UseWhatIsGone");
    EXPECT_EQ(log.GetText(), "");
}
