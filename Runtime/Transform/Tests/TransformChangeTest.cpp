#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Runtime/Transform/TransformBatchWriter.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <mutex>
#include <random>
#include <vector>

namespace
{
struct TransformChangeTest : testing::Test, TransformSystem
{
    std::vector<Transform*> Collect(TransformChangeSystemHandle system)
    {
        dynamic_array<TransformAccess> changed;
        dispatch.GetChangedTransforms(system, changed);
        std::vector<Transform*> transforms;
        for (const TransformAccess& access : changed)
            transforms.push_back(access.hierarchy->transformPointers[access.index]);
        std::ranges::sort(transforms);
        return transforms;
    }
    static std::vector<Transform*> Sorted(std::vector<Transform*> transforms)
    {
        std::ranges::sort(transforms);
        return transforms;
    }

    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    CapturedLog log;
};

/// A root and its children, without objects. Every transform knows who should hear of it.
struct FlatHierarchy
{
    explicit FlatHierarchy(uint32_t count) : hierarchy(TransformHierarchy::Create(count, kMemTransform))
    {
        hierarchy->AllocateInitialRange(count);
        for (uint32_t slot = 0; slot < count; ++slot)
        {
            hierarchy->SetLocalTRS(slot, {Float4{}, Float4{0, 0, 0, 1}, Float4{1, 1, 1}});
            hierarchy->parentIndices[slot] = slot == 0 ? TransformHierarchy::kNoIndex : 0;
            hierarchy->deepChildCount[slot] = slot == 0 ? count : 1;
            hierarchy->interestedMask[slot] = 0;
        }
    }
    ~FlatHierarchy() { TransformHierarchy::Destroy(hierarchy); }

    TransformHierarchy* hierarchy;
    std::vector<uint64_t> expected = std::vector<uint64_t>(hierarchy->capacity);
};

struct JobSystemScope
{
    JobSystemScope() { InitializeJobSystem(); }
    ~JobSystemScope()
    {
        ShutdownJobSystem();
        DestroyJobSystem();
    }
};
/// Jobs write into three hierarchies, while systems ask in any way what has changed.
struct TransformChangeJobsTest : TransformChangeTest
{
    /// Moves and turns some transforms, and notes who should hear of it.
    struct Writer
    {
        void Write() const;

        FlatHierarchy* flat;
        uint32_t firstSlot;
        float value;
        uint64_t positionBit, rotationBit;
    };
    /// What a system hears, from several jobs at once.
    struct Listener
    {
        static void Add(void* listener, uint32_t, const TransformChangeRecord* changes, uint32_t count)
        {
            auto& self = *static_cast<Listener*>(listener);
            const std::lock_guard lock(self.mutex);
            self.changes.insert(self.changes.end(), changes, changes + count);
        }
        static void Complete(void* listener) { ++static_cast<Listener*>(listener)->completions; }

        std::mutex mutex;
        std::vector<TransformChangeRecord> changes;
        int completions = 0;
    };

    TransformChangeJobsTest()
    {
        for (const FlatHierarchy* flat : flats)
            for (uint32_t slot = 0; slot < flat->hierarchy->capacity; ++slot)
                for (const TransformChangeSystemHandle system : {positions, rotations})
                    dispatch.SetSystemInterested({flat->hierarchy, slot}, system, random() % 4 != 0);
    }

    void Write(float value);
    /// In one of all ways. Tells which systems have asked.
    uint64_t AskForChanges(std::vector<TransformChangeRecord>& changes);

    const JobSystemScope jobs;
    const TransformChangeSystemHandle positions = dispatch.RegisterSystem("positions", kInterestGlobalPosition);
    const TransformChangeSystemHandle rotations = dispatch.RegisterSystem("rotations", kInterestLocalRotation);
    const uint64_t positionBit = 1ull << positions, rotationBit = 1ull << rotations;
    FlatHierarchy big{20000}, small{7}, tiny{1};
    FlatHierarchy* const flats[3] = {&big, &small, &tiny};
    Writer writers[3]; // jobs may have them
    std::mt19937 random{1};
};

void TransformChangeJobsTest::Writer::Write() const
{
    TransformHierarchy* const hierarchy = flat->hierarchy;
    for (uint32_t slot = firstSlot; slot < hierarchy->capacity; slot += 97)
    {
        const TransformAccess access = {hierarchy, slot};
        access.SetLocalPosition(Vector3f(value, 0, 0));
        access.SetLocalPosition(Vector3f(value, 1, 0));
        if (slot % 2 == 0)
            access.SetLocalRotation(Quaternionf(value, 0, 0, 1));
        const uint64_t changed = slot % 2 == 0 ? positionBit | rotationBit : positionBit;
        flat->expected[slot] |= changed & hierarchy->interestedMask[slot];
        for (uint32_t child = 1; slot == 0 && child < hierarchy->capacity; ++child)
            flat->expected[child] |= positionBit & hierarchy->interestedMask[child];
    }
}

void TransformChangeJobsTest::Write(float value)
{
    for (size_t i = 0; i < std::size(flats); ++i)
    {
        TransformHierarchy* hierarchy = flats[i]->hierarchy;
        writers[i] = {flats[i], uint32_t(random() % 97), value, positionBit, rotationBit};
        if (random() % 2)
        {
            hierarchy->CompleteJobs();
            writers[i].Write();
            dispatch.QueueHierarchy(*hierarchy);
            continue;
        }
        JobFence fence;
        ScheduleJobDepends(
            fence, [](void* writer) { static_cast<Writer*>(writer)->Write(); }, &writers[i], hierarchy->fence);
        dispatch.QueueHierarchiesWithFence(&hierarchy, 1, fence);
    }
}

uint64_t TransformChangeJobsTest::AskForChanges(std::vector<TransformChangeRecord>& changes)
{
    const uint64_t systems = random() % 2 ? positionBit : positionBit | rotationBit;
    Listener first, second;
    switch (random() % 5)
    {
    case 0:
    {
        dynamic_array<TransformAccess> changed;
        dispatch.GetChangedTransforms(rotations, changed);
        for (const TransformAccess& access : changed)
            changes.push_back({access.hierarchy, access.index, rotationBit});
        return rotationBit;
    }
    case 1:
    {
        dynamic_array<TransformChangeRecord> changed;
        dispatch.GetChangedTransformsWithMasks(systems, changed);
        changes.assign(changed.begin(), changed.end());
        return systems;
    }
    case 2:
    {
        JobFence fence = dispatch.ProcessChanges(systems, &Listener::Add, &Listener::Complete, &first, 2);
        SyncFence(fence);
        EXPECT_EQ(first.completions, 1);
        changes = first.changes;
        return systems;
    }
    case 3:
    {
        TransformChangeRequestList list;
        dispatch.AddChangeRequest(list, positionBit, &Listener::Add, &Listener::Complete, &first);
        dispatch.AddChangeRequest(list, rotationBit, &Listener::Add, &Listener::Complete, &second);
        dispatch.ProcessChangesMultiple(list);
        EXPECT_EQ(first.completions + second.completions, 2);
        changes = first.changes;
        changes.insert(changes.end(), second.changes.begin(), second.changes.end());
        return positionBit | rotationBit;
    }
    default:
        dispatch.ClearChanges(systems);
        for (FlatHierarchy* flat : flats)
        {
            flat->hierarchy->CompleteJobs();
            for (uint64_t& expected : flat->expected)
                expected &= ~systems;
        }
        return systems;
    }
}
} // namespace

TEST_F(TransformChangeJobsTest, LoseAndDoubleNothing)
{
    for (int step = 1; step < 300; ++step)
    {
        Write(float(step));
        std::vector<TransformChangeRecord> changes;
        const uint64_t systems = AskForChanges(changes);

        int doubled = 0, lost = 0;
        for (const TransformChangeRecord& change : changes)
        {
            FlatHierarchy* const flat = *std::ranges::find(flats, change.hierarchy, &FlatHierarchy::hierarchy);
            uint64_t& expected = flat->expected[change.index];
            doubled += (expected & change.changedSystems) != change.changedSystems;
            expected &= ~change.changedSystems;
        }
        for (const FlatHierarchy* flat : flats)
        {
            flat->hierarchy->CompleteJobs();
            for (const uint64_t expected : flat->expected)
                lost += (expected & systems) != 0;
        }
        ASSERT_EQ(doubled, 0) << "step " << step;
        ASSERT_EQ(lost, 0) << "step " << step;
    }
}

TEST_F(TransformChangeTest, TellsThoseWhoWatch)
{
    Transform& root = Add("root");
    Transform& child = Add("child", &root);
    Transform& leaf = Add("leaf", &child);
    TransformChangeSystemHandle moved = dispatch.RegisterSystem("moved", kInterestGlobalPosition);
    TransformChangeSystemHandle scaled = dispatch.RegisterSystemForType("scaled", Transform::GetClassType(),
                                                                        kInterestLocalScale | kInterestSiblingOrder);
    for (Transform* transform : {&root, &leaf})
        dispatch.SetSystemInterested(transform->GetTransformAccess(), moved, true);

    root.SetHasChanged(false);
    root.SetLocalScale(Vector3f(2, 2, 2));
    EXPECT_TRUE(root.GetHasChanged());
    EXPECT_EQ(Collect(moved), std::vector{&leaf}); // a root does not move when it grows
    EXPECT_EQ(Collect(scaled), std::vector{&root});
    EXPECT_EQ(Collect(scaled), std::vector<Transform*>{});

    root.SetPosition(Vector3f::kZero); // as it was
    EXPECT_FALSE(dispatch.HasChanges(1ull << moved));
    child.SetRotation(Quaternionf(1, 0, 0, 0));
    EXPECT_EQ(Collect(moved), std::vector{&leaf});

    root.SetPositionAndRotationExcluding(Vector3f(9, 9, 9), Quaternionf::kIdentity, 1ull << moved);
    EXPECT_EQ(Collect(moved), std::vector<Transform*>{});
    root.SetPosition(Vector3f::kOne);
    dispatch.SetSystemInterested(leaf.GetTransformAccess(), moved, false); // and forgets
    EXPECT_EQ(Collect(moved), std::vector{&root});

    Transform& twin = Add("twin", &root);
    Collect(scaled);
    twin.SetSiblingIndex(0);
    EXPECT_EQ(Collect(scaled), std::vector{&twin});

    const TransformChangeSystemHandle freed = moved;
    dispatch.UnregisterSystem(moved);
    dispatch.UnregisterSystem(scaled);
    EXPECT_EQ(moved, -1);
    EXPECT_EQ(dispatch.RegisterSystem("again", 1024 + 7), freed);
    EXPECT_EQ(dispatch.GetSystemMaskForInterests(kInterestPhysicsUpdate), 1ull << freed);
    int32_t last = 0;
    while (last != -1)
        last = dispatch.RegisterSystem("one more", 1);
    EXPECT_NE(log.GetText().find("Only up to 64 systems are supported in TransformChangeDispatch"), std::string::npos);
}

// --- Changes of the tree ---

static std::string s_Heard;

static void Hear(const char* system, const TransformAccess* transforms, uint32_t count)
{
    s_Heard += system;
    for (uint32_t i = 0; i < count; ++i)
        s_Heard += std::string(" ") + transforms[i].hierarchy->transformPointers[transforms[i].index]->GetName();
    s_Heard += "\n";
}

TEST_F(TransformChangeTest, TellsOfTheTreeAtOnce)
{
    TransformHierarchyChangeDispatch& tree = TransformHierarchyChangeDispatch::Get();
    Transform& root = Add("root");
    Transform& a = Add("a", &root);
    Transform& b = Add("b", &a);
    Transform& c = Add("c", &b);
    Transform& other = Add("other");
    const auto watch = [&](const char* name, uint32_t changes, TransformHierarchyChangeCallback callback)
    {
        const TransformHierarchySystemHandle system = tree.RegisterSystem(name, changes, callback);
        for (Transform* transform : {&root, &a, &c, &other})
            tree.SetSystemInterested(transform->GetTransformAccess(), system, true);
    };
    watch("storage", kHierarchyChangeStorage, [](const TransformAccess* t, uint32_t n) { Hear("storage:", t, n); });
    watch("parent", kHierarchyChangeParent, [](const TransformAccess* t, uint32_t n) { Hear("parent:", t, n); });
    watch("children", kHierarchyChangeChildren, [](const TransformAccess* t, uint32_t n) { Hear("children:", t, n); });
    watch("end", kHierarchyChangeDestroyed | kHierarchyChangeCleared,
          [](const TransformAccess* t, uint32_t n) { Hear("end:", t, n); });
    const auto heard = [] { return std::exchange(s_Heard, ""); };

    b.SetParent(&root); // within the hierarchy
    EXPECT_EQ(heard(), "parent: c\nchildren: a root\nchildren: root\n");
    b.SetParent(&other);
    EXPECT_EQ(heard(), "storage: other\nstorage: c\nparent: c\nchildren: root\nchildren: other\n");
    b.SetSiblingIndex(0);
    EXPECT_EQ(heard(), "");
    a.SetHierarchyCapacity(50);
    EXPECT_EQ(heard(), "storage: root a\n");
    DestroyObjectImmediate(b.GetGameObjectPtr());
    EXPECT_EQ(heard(), "end: c\nchildren: other\n");
    DestroyObjectImmediate(root.GetGameObjectPtr());
    EXPECT_EQ(heard(), "end: root a\n");
}

/// Two equal trees: one is written transform by transform, the other in batches that begin anywhere.
TEST_F(TransformChangeTest, WritesInBatchesAreHeardAsSingleOnes)
{
    std::vector<TransformChangeSystemHandle> systems;
    for (uint32_t interest = kInterestGlobalPosition; interest <= kInterestLocalScale; interest *= 2)
        systems.push_back(dispatch.RegisterSystem("watcher", interest));
    std::mt19937 random(7);
    constexpr uint32_t kCount = 40;
    std::vector<Transform*> trees[2];
    for (uint32_t i = 0; i < kCount; ++i)
    {
        const uint32_t parent = i == 0 ? 0 : random() % i;
        const uint32_t watched = random();
        for (std::vector<Transform*>& tree : trees)
            tree.push_back(&Add("", i == 0 ? nullptr : tree[parent]));
        for (std::vector<Transform*>& tree : trees)
            for (size_t system = 0; system < systems.size(); ++system)
                dispatch.SetSystemInterested(tree[i]->GetTransformAccess(), systems[system], watched >> system & 1);
    }
    for (int run = 0; run < 50; ++run)
    {
        TransformBatchWriter writer(trees[1][random() % kCount]->GetTransformAccess(),
                                    {.excludedSystems = 1ull << systems[run % systems.size()]});
        bool hasChanged = false;
        for (int write = run % 8; write > 0; --write)
        {
            const uint32_t i = random() % kCount;
            const Vector3f value(float(random() % 3), 1, 2);
            const Quaternionf rotation = NormalizeSafe(Quaternionf(value.x, 0, 0, 1));
            const TransformAccess one = trees[0][i]->GetTransformAccess(), other = trees[1][i]->GetTransformAccess();
            const TransformWriteOptions options = {.excludedSystems = 1ull << systems[run % systems.size()]};
            switch (random() % 3)
            {
            case 0:
                hasChanged |= one.SetLocalPosition(value, options);
                writer.SetLocalPosition(other.index, LoadFloat3(value.GetPtr()));
                break;
            case 1:
                hasChanged |= one.SetLocalRotation(rotation, options);
                writer.SetLocalRotation(other.index, LoadFloat4(rotation.GetPtr()));
                break;
            default:
                hasChanged |= one.SetLocalScale(value, options);
                writer.SetLocalScale(other.index, LoadFloat3(value.GetPtr()));
            }
        }
        EXPECT_EQ(writer.MarkChanges(), hasChanged);
        for (uint32_t i = 0; i < kCount; ++i)
        {
            const TransformAccess one = trees[0][i]->GetTransformAccess(), other = trees[1][i]->GetTransformAccess();
            ASSERT_EQ(one.hierarchy->changedMask[one.index], other.hierarchy->changedMask[other.index]);
            ASSERT_EQ(one.hierarchy->transformType[one.index], other.hierarchy->transformType[other.index]);
            one.hierarchy->changedMask[one.index] = other.hierarchy->changedMask[other.index] = 0;
        }
    }
    for (TransformChangeSystemHandle& system : systems)
        dispatch.UnregisterSystem(system);
}
