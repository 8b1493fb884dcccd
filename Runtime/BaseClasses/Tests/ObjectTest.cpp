#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/InstanceIDSet.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/ObjectTable.h"
#include "Runtime/Core/DynamicArray.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <climits>
#include <map>
#include <random>
#include <thread>

namespace
{
class Asset : public NamedObject
{
    DECLARE_NATIVE_CLASS(Asset, NamedObject, 5001)
public:
    using NamedObject::NamedObject;
};

class Painting : public Asset
{
    DECLARE_NATIVE_CLASS(Painting, Asset, 5002)
public:
    using Asset::Asset;
};

class WeatherManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(WeatherManager, GlobalGameManager, 5003)
public:
    using GlobalGameManager::GlobalGameManager;
};

// A class may be registered before its base.
REGISTER_NATIVE_CLASS(Painting, "Test")
REGISTER_NATIVE_CLASS(WeatherManager, "Test")
REGISTER_NATIVE_CLASS(Asset, "Test")

struct ObjectTest : testing::Test, ObjectSystem
{
};
} // namespace

TEST_F(ObjectTest, ClassesWithTheirDescendantsAreRangesOfIndices)
{
    EXPECT_EQ(Object::GetClassType().runtimeTypeIndex, 0u);
    EXPECT_EQ(Asset::GetClassType().descendantCount, 2u);
    EXPECT_EQ(Painting::GetClassType().runtimeTypeIndex, Asset::GetClassType().runtimeTypeIndex + 1);
    EXPECT_TRUE(Painting::GetClassType().IsDerivedFrom(NamedObject::GetClassType()));
    EXPECT_TRUE(Painting::GetClassType().IsDerivedFrom(Painting::GetClassType()));
    EXPECT_FALSE(Asset::GetClassType().IsDerivedFrom(Painting::GetClassType()));
    EXPECT_FALSE(WeatherManager::GetClassType().IsDerivedFrom(EditorExtension::GetClassType()));

    dynamic_array<const NativeTypeRecord*> derived;
    TypeRegistry::FindAllDerivedClasses(Asset::GetClassType(), derived, true);
    EXPECT_EQ(derived, (dynamic_array<const NativeTypeRecord*>{&Asset::GetClassType(), &Painting::GetClassType()}));
    EXPECT_FALSE(TypeRegistry::FindTypeByName("painting"));
    EXPECT_EQ(TypeRegistry::FindTypeByName("painting", true), &Painting::GetClassType());
    EXPECT_FALSE(TypeRegistry::GetOrCreateUnregisteredType(9)->IsDerivedFrom(Object::GetClassType()));
}

TEST_F(ObjectTest, ObjectsAreFoundUntilTheyAreDestroyed)
{
    Painting* painting = MakeObject<Painting>();
    painting->SetName("Brick");
    Asset* asset = MakeObject<Asset>();
    EXPECT_EQ(asset->GetInstanceID(), painting->GetInstanceID() - 2);
    EXPECT_EQ(Object::IDToPointer(painting->GetInstanceID()), painting);
    EXPECT_FALSE(Object::Produce(Painting::GetClassType(), Asset::GetClassType(), 0, kMemBaseObject, {}));
    EXPECT_FALSE(Object::Produce(Object::GetClassType(), NamedObject::GetClassType(), 0, kMemBaseObject, {}));

    dynamic_array<Object*> found;
    Object::FindObjectsOfType(NamedObject::GetClassType(), found, true);
    EXPECT_EQ(found, (dynamic_array<Object*>{asset, painting}));
    dynamic_array<int32_t> instanceIDs;
    Object::FindAllDerivedObjectIDs({&Painting::GetClassType(), &Asset::GetClassType()}, instanceIDs);
    EXPECT_EQ(instanceIDs, (dynamic_array<int32_t>{asset->GetInstanceID(), painting->GetInstanceID()}));

    // A callback that removes the next one, and itself.
    static int calls;
    calls = 0;
    static const auto second = [](void*, Object*, int32_t) { ++calls; };
    const auto first = [](void* self, Object* sender, int32_t event)
    {
        ++calls;
        EXPECT_EQ(event, kObjectWillBeDestroyed);
        sender->RemoveEvent(second, nullptr);
        sender->RemoveEvent(reinterpret_cast<Object::EventCallback>(self), self);
    };
    const Object::EventCallback callback = first;
    painting->AddEvent(second, nullptr);
    painting->AddEvent(callback, reinterpret_cast<void*>(callback));
    const int32_t id = painting->GetInstanceID();
    DeleteObjectInternal(painting);
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(Object::IDToPointer(id));
    DestroyObjectByInstanceID(id, false);
    DestroyObjectByInstanceID(id - 2, false);
    EXPECT_FALSE(Object::IDToPointer(id - 2));
}

TEST_F(ObjectTest, AfterAThousandMillionObjectsOldOnesKeepTheirIDs)
{
    Asset* const old = MakeObject<Asset>();
    const int32_t id = old->GetInstanceID();
    Object::AllocateInstanceIDs(uint32_t((int64_t(id) - INT32_MIN) / 2));
    while (Object::AllocateNextInstanceID() != id + 2)
    {
    }
    EXPECT_EQ(MakeObject<Asset>()->GetInstanceID(), id - 2);
    EXPECT_EQ(Object::IDToPointer(id), old);
}

TEST(ObjectTableTest, AnyInstanceIDWillDo)
{
    ObjectTable table;
    InstanceIDSet set;
    std::map<int32_t, Object*> model;
    std::mt19937 random(3);
    constexpr int32_t kStarts[] = {-100, 1000, -40'000'000, 20'000'000, 26'000'000, 40'000'000, INT_MIN, INT_MAX - 200};
    for (int i = 0; i < 20'000; ++i)
    {
        const int32_t id = kStarts[random() % std::size(kStarts)] + int32_t(random() % 200);
        if (random() % 2)
        {
            table.Erase(id);
            set.Erase(id);
            model.erase(id);
        }
        else
        {
            auto* object = reinterpret_cast<Object*>(uintptr_t(random()) + 1);
            table.Set(id, object);
            set.Insert(id);
            model[id] = object;
        }
        const int32_t sought = kStarts[random() % std::size(kStarts)] + int32_t(random() % 200);
        const auto found = model.find(sought);
        ASSERT_EQ(table.Find(sought), found != model.end() ? found->second : nullptr);
    }
    EXPECT_EQ(set.GetSize(), model.size());
    auto next = model.begin();
    set.ForEach([&](int32_t id) { EXPECT_EQ(next != model.end() ? next++->first : 0, id); });
    EXPECT_EQ(next, model.end());
}

TEST_F(ObjectTest, OtherThreadsMayRegisterWhileTheMainThreadReads)
{
    constexpr int kCount = 2000;
    Asset* known = MakeObject<Asset>();
    std::atomic<bool> done{false};
    std::thread loader(
        [&]
        {
            for (int i = 0; i < kCount; ++i)
            {
                Asset* made = MakeObject<Asset>();
                EXPECT_EQ(Object::IDToPointerThreadSafe(made->GetInstanceID()), made);
            }
            done = true;
        });
    CapturedLog log;
    while (!done)
    {
        EXPECT_EQ(Object::IDToPointer(known->GetInstanceID()), known);
        EXPECT_EQ(Object::IDToPointerThreadSafe(known->GetInstanceID()), known);
    }
    loader.join();
    EXPECT_EQ(log.GetText(), "");

    dynamic_array<Object*> found;
    Object::FindObjectsOfType(Asset::GetClassType(), found, false);
    EXPECT_EQ(found.size(), kCount + 1u);
    for (Object* object : found)
        DeleteObjectInternal(object);
}

TEST_F(ObjectTest, ADestroyedManagerLeavesItsSlots)
{
    WeatherManager* manager = MakeObject<WeatherManager>();
    EXPECT_STREQ(manager->GetName(), "WeatherManager");
    SetManagerPtrInContext(kTimeManager, manager);
    DeleteObjectInternal(manager);
    EXPECT_FALSE(HasManagerInContext(kTimeManager));
}
