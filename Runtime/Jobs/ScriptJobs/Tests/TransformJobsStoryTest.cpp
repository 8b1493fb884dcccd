/*
 * Runs random stories in which jobs read and move the transforms of two flocks while the main
 * thread changes, reparents, clones and destroys the same birds. Each step also goes at once into
 * a plain model: the local x of each bird, the birds of each flock, and the moves that still have
 * to be reported. Schedule notes what a job should see and doesn't wait for it, so later steps
 * meet pending jobs. End waits, compares what the jobs saw with the notes and takes everything
 * down for the next story.
 */
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Mono/KrallCompilerService.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Runtime/Transform/TransformAccessArray.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace
{
constexpr int kFlocks = 2;
// Stands in seen and expected wherever no place is recorded, so that both lists keep the length of
// the flock.
constexpr float kNobody = -1000000;

/// The birds of a job, in a place that stays when they go.
struct Flock
{
    void Make() { array = std::make_unique<TransformAccessArray>(0, 1 + int(birds.size() % 4)); }

    std::unique_ptr<TransformAccessArray> array;
    // Entry i is the bird at user index i of the array. It is null where the bird has died or none
    // was given, and a bird may stand here twice.
    std::vector<Transform*> birds;
    // Atomic because jobs compare it while the main thread may raise it.
    std::atomic<int> number{0}; // another one once the array is made again
};

/// What a job does to its flock.
struct Task
{
    Flock* flock;
    int flockNumber;
    float step; // 0: it only looks
    std::vector<float> seen, expected;
    std::atomic<bool> isLate{false};
};

/// As scripts pass it.
struct TransformJobData
{
    const TransformAccessArray* transforms;
    int32_t isReadOnly;
};

void RunTask(void* jobStruct, void* additionalData, void*, JobRanges* ranges, int32_t participant)
{
    // Schedule passes the address of a Task pointer as the job's data, hence the two levels.
    Task& task = **static_cast<Task**>(jobStruct);
    // ChangeFlock raises the number after it has destroyed the old array. A job that finds another
    // number has outlived its array and must leave before touching it.
    if (task.flock->number != task.flockNumber)
    {
        task.isLate = true;
        return;
    }
    const TransformAccessArray& array = *static_cast<TransformJobData*>(additionalData)->transforms;
    const auto visit = [&](uint32_t i)
    {
        const TransformAccess& access = array.GetSortedTransformAccess()[i];
        // A place without a transform: seen keeps kNobody there, as Schedule expects for a null
        // bird.
        if (!access.hierarchy)
            return;
        Vector3f position = access.GetLocalPosition();
        // The loops count in sorted order but expected follows birds, so the index is translated
        // back.
        if (task.step == 0)
            task.seen[array.GetSortedToUserIndex()[i]] = position.x;
        position.x += task.step;
        access.SetLocalPosition(position);
    };
    if (task.step == 0)
    {
        for (int32_t begin, end; GetWorkStealingRange(*ranges, participant, begin, end);)
            for (int32_t i = begin; i < end; ++i)
                visit(uint32_t(i));
        return;
    }
    // Here phases is read as pairs of begin and end, one for each participant: participant 1 finds
    // its own in elements 2 and 3.
    const auto* ends = reinterpret_cast<const uint32_t*>(ranges->phases) + 2 * participant;
    for (uint32_t i = ends[0]; i < ends[1]; ++i)
        visit(i);
}

void Sleep(void* microseconds)
{
    // The pointer itself carries the number of microseconds.
    const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(intptr_t(microseconds));
    while (std::chrono::steady_clock::now() < end)
        ;
}

/// Jobs look at transforms and move them, while scripts do anything to these.
struct TransformJobsStoryTest : testing::Test, TransformSystem, TestScripts
{
    TransformJobsStoryTest()
    {
        InitializeJobSystem();
        const ScriptingClassPtr jobClass = FindGameClass("Game.LookJob"); // a pointer
        reflectionData = JobReflectionData::Create(jobClass, jobClass, {});
        reflectionData->EnsureReady();
        // Registers RunTask as the compiled entry point of the job class, so that the jobs run
        // this native function.
        JobReflectionData::OnCompiledEntryPointReady(reflectionData->GetKey(), KrallCompilerService::kCompiled,
                                                     reinterpret_cast<void*>(&RunTask));
        moved = dispatch.RegisterSystem("moved", kInterestLocalPosition);
    }
    ~TransformJobsStoryTest() override
    {
        dispatch.UnregisterSystem(moved);
        JobReflectionData::ReleaseAll();
        ShutdownJobSystem();
        DestroyJobSystem();
    }

    void AddBird(Transform& transform, float x)
    {
        all.push_back(&transform);
        places[&transform] = x;
        dispatch.SetSystemInterested(transform.GetTransformAccess(), moved, true);
    }

    // Adds up the local places to the root, which is enough because the steps shift birds and
    // don't turn or scale them. Null gives 0. A bird at 3 under a root at 5 is at 8.
    float GetWorldPlace(const Transform* transform) const
    {
        float place = 0;
        for (; transform; transform = transform->GetParent())
            place += places.at(const_cast<Transform*>(transform));
        return place;
    }

    // Walks clone and source side by side, relying on the same order of children. The places come
    // from the model, so they include flights that are scheduled but may not have run.
    void AddClones(Transform& clone, const Transform& source)
    {
        AddBird(clone, places.at(const_cast<Transform*>(&source)));
        for (uint32_t i = 0; i < source.GetChildCount(); ++i)
            AddClones(clone.GetChild(i), source.GetChild(i));
    }

    // Updates the model when the job is scheduled, not when it runs, because the order of
    // scheduling decides what each job must see. If a bird is at 2 and a flight by 3 is scheduled,
    // a look scheduled next expects 5, whether or not the flight has begun.
    void Schedule(Flock& flock, float step, intptr_t delay)
    {
        // The job keeps a pointer to its task, so each task has its own allocation, which stays
        // put when the vector grows.
        tasks.push_back(std::make_unique<Task>());
        Task& task = *tasks.back();
        task.flock = &flock;
        task.flockNumber = flock.number;
        task.step = step;
        task.seen.resize(flock.birds.size(), kNobody);
        for (Transform* bird : flock.birds)
        {
            task.expected.push_back(bird && step == 0 ? places[bird] : kNobody);
            if (bird && step != 0)
            {
                // Done for each place in the flock: a bird that stands there twice flies from 1 by
                // 4 to 9.
                places[bird] += step;
                hasMoved.insert(bird);
            }
        }
        const JobFence before = delay == 0 ? JobFence() : ScheduleJob(&Sleep, reinterpret_cast<void*>(delay));
        const Task* pointer = &task;
        const ScriptJobParameters parameters = {before, ScriptJobParameters::ScheduleMode(1), reflectionData, &pointer};
        ScriptingExceptionPtr exception = nullptr;
        fences.push_back(step == 0
                             ? ScheduleScriptJobParallelForTransformReadOnly(parameters, *flock.array, 2, &exception)
                             : ScheduleScriptJobParallelForTransform(parameters, *flock.array, &exception));
    }

    void ChangeFlock(ToldStory& story, Flock& flock, Transform* bird)
    {
        const int count = int(flock.birds.size()), index = count == 0 ? 0 : story.Pick(count);
        switch (story.Pick(5))
        {
        case 0:
        case 1:
            story.Tell("  it gets one more");
            flock.array->Add(bird);
            flock.birds.push_back(bird);
            break;
        case 2:
            if (count == 0)
                break;
            story.Tell("  place %d is another's", index);
            flock.array->SetTransform(uint32_t(index), bird);
            flock.birds[size_t(index)] = bird;
            break;
        case 3:
            if (count == 0)
                break;
            story.Tell("  place %d is closed", index);
            // The last bird takes the free place: a, b, c without place 0 becomes c, b.
            flock.array->RemoveAtSwapBack(uint32_t(index));
            flock.birds[size_t(index)] = flock.birds.back();
            flock.birds.pop_back();
            break;
        case 4:
            story.Tell("  it is made anew");
            // Jobs on the old array may still be pending here. Birds must be filled before Make,
            // which reads their number.
            flock.array.reset();
            ++flock.number;
            flock.birds = all;
            flock.Make();
            flock.array->SetTransforms(flock.birds.data(), uint32_t(flock.birds.size()));
        }
    }

    // The model is changed first, since IsChildOf needs transforms that are still alive. It has to
    // hold for the transform itself too, or the loop in End that destroys the first bird would not
    // come to an end.
    void Destroy(Transform* transform)
    {
        const auto isGone = [&](Transform* each) { return each && each->IsChildOf(*transform); };
        // The places stay in the flock as nulls, so the user indices of the other birds don't
        // shift.
        for (Flock& flock : flocks)
            std::replace_if(flock.birds.begin(), flock.birds.end(), isGone, nullptr);
        std::erase_if(hasMoved, isGone);
        std::erase_if(places, [&](const auto& place) { return isGone(place.first); });
        std::erase_if(all, isGone);
        DestroyObjectImmediate(transform->GetGameObjectPtr());
    }

    void Replace(Transform* transform)
    {
        GameObject& object = transform->GetGameObject();
        object.AddComponentInternal(&RectTransform::GetClassType(), nullptr, nullptr);
        Transform* now = object.GetTransform();
        if (now == transform)
            return;
        std::ranges::replace(all, transform, now);
        for (Flock& flock : flocks)
            std::ranges::replace(flock.birds, transform, now);
        // From here on the old address serves as a key and is not followed.
        places[now] = places[transform];
        places.erase(transform);
        // A move that is not reported yet is still owed, now under the new transform.
        if (hasMoved.erase(transform))
            hasMoved.insert(now);
        dispatch.SetSystemInterested(now->GetTransformAccess(), moved, true);
    }

    std::string Change(ToldStory& story)
    {
        // Comes before the picks, so that there is at least one bird to pick from. Both picks may
        // hit the same one.
        if (all.size() < 3)
            AddBird(Add(), 0);
        Transform* bird = all[size_t(story.Pick(int(all.size())))];
        Transform* other = all[size_t(story.Pick(int(all.size())))];
        const int flock = story.Pick(kFlocks);
        // From 1 to 9: a step of 0 would turn a flight into a look.
        const int number = 1 + story.Pick(9);
        switch (story.Pick(14))
        {
        case 0:
        case 1:
        case 2:
            story.Tell("flock %d is looked at", flock);
            Schedule(flocks[flock], 0, story.Pick({0, 0, 30, 200}));
            break;
        case 3:
        case 4:
            story.Tell("flock %d flies", flock);
            Schedule(flocks[flock], float(number), story.Pick({0, 0, 30, 200}));
            break;
        case 5:
        case 6:
            story.Tell("flock %d changes", flock);
            ChangeFlock(story, flocks[flock], story.Pick(8) == 0 ? nullptr : bird);
            break;
        case 7:
            story.Tell("one flies by itself");
            // A bird set to the place it already has owes no report.
            if (places[bird] != float(number))
                hasMoved.insert(bird);
            // Overrides flights scheduled earlier: a bird at 2 with a pending flight by 4, set to
            // 7, must end at 7 and not at 11.
            places[bird] = float(number);
            bird->SetLocalPosition({float(number), 0, 0});
            break;
        case 8:
        {
            const bool keepsPlace = story.Toss();
            Transform* parent = story.Pick(3) == 0 ? nullptr : other;
            story.Tell("one %s%s", parent ? "follows another" : "follows nobody",
                       keepsPlace ? " from where it is" : "");
            // A bird can't follow itself or one of its own followers, as that would close a
            // circle.
            if (parent && parent->IsChildOf(*bird))
                break;
            // The world place stays, so the local one becomes a difference: at 10 in the world,
            // under a parent at 4, it is 6.
            if (keepsPlace && parent != bird->GetParent())
                places[bird] = GetWorldPlace(bird) - GetWorldPlace(parent);
            bird->SetParent(parent, keepsPlace ? Transform::kKeepWorldPose : Transform::kKeepLocalPose);
            break;
        }
        case 9:
            story.Tell("one dies, and its followers");
            Destroy(bird);
            break;
        case 10:
            // Bounds the growth: 30 birds in one tree can still double to 60, but then none are
            // cloned until enough have died.
            if (all.size() > 30)
                break;
            story.Tell("one is cloned, and its followers");
            AddClones(*CloneObject(*bird), *bird);
            break;
        case 11:
            story.Tell("one gets a rectangle, another new neighbours");
            // Comes before Replace, since other may be the very bird whose transform is exchanged.
            other->SetSiblingIndex(0, true);
            if (!bird->GetParent() && bird->GetChildCount() == 0)
                Replace(bird);
            break;
        case 12:
            story.Tell("all is forgotten");
            dispatch.ClearChanges(1ull << moved);
            hasMoved.clear();
            break;
        default:
        {
            story.Tell("who has moved?");
            dynamic_array<TransformAccess> changed;
            dispatch.GetChangedTransforms(moved, changed);
            // Strikes off each reported bird. Reports of birds that owe none are ignored.
            for (const TransformAccess& access : changed)
                hasMoved.erase(access.hierarchy->transformPointers[access.index]);
            // What is left has moved without a report. The exchange empties the set on failure as
            // well.
            if (!std::exchange(hasMoved, {}).empty())
                return "one has moved unseen";
        }
        }
        // Other may have died or been replaced in this step, so its address is looked up in all
        // before it is followed.
        if (story.Pick(4) == 0 && contains(all, other) && other->GetLocalPosition().x != places[other])
            return "one isn't where it has flown";
        return "";
    }

    std::string End()
    {
        // Jobs write seen and hold pointers to the tasks, so they must be done before the tasks
        // are read and cleared.
        for (const JobFence& fence : fences)
            WaitForFence(fence);
        fences.clear();
        std::string difference;
        for (const auto& task : tasks)
            if (task->isLate)
                difference = "a job looks at a flock that is gone";
            else if (task->seen != task->expected)
                difference = "a job has seen something else";
        for (Transform* bird : all)
            if (bird->GetLocalPosition().x != places[bird])
                difference = "one isn't where it has flown";
        tasks.clear();
        for (Flock& flock : flocks)
        {
            flock.array.reset();
            flock.birds.clear();
        }
        // Destroy takes a whole tree out of all, so the first bird is fetched anew each time. This
        // empties places and hasMoved too.
        while (!all.empty())
            Destroy(all.front());
        return difference;
    }

    JobReflectionData* reflectionData;
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    TransformChangeSystemHandle moved;
    Flock flocks[kFlocks];
    std::vector<Transform*> all;
    // The local x each bird has once the jobs scheduled so far are done.
    std::map<Transform*, float> places;
    // Birds whose moves the dispatcher still owes since it was last asked or cleared.
    std::set<Transform*> hasMoved;
    std::vector<std::unique_ptr<Task>> tasks;
    std::vector<JobFence> fences;
};
} // namespace

TEST_F(TransformJobsStoryTest, EachSeesWhatTheOthersHaveDone)
{
    TellStories({.count = 200, .length = 40},
                [this](ToldStory& story)
                {
                    for (Flock& flock : flocks)
                        flock.Make();
                    std::string difference;
                    while (difference.empty() && story.NextStep())
                        difference = Change(story);
                    // Needed after a failed step too, because jobs may still use the tasks and
                    // birds. The difference found during the story takes precedence.
                    const std::string atEnd = End();
                    return difference.empty() ? atEnd : difference;
                });
}
