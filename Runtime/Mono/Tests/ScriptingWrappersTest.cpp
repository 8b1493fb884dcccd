/*
 * Checks the link between native objects and the script objects that wrap them. An object has one
 * wrapper, whichever thread asks first, and the wrapper stays usable but empty once the object is
 * destroyed. Native things that are not engine objects can instead hold their script object
 * through a handle. The last checks cover the helper that turns a null pointer into an exception.
 */
#include "Runtime/Mono/ScriptingWrappers.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

struct ScriptingWrappersTest : testing::Test, ScriptingSystem
{
};

TEST_F(ScriptingWrappersTest, EveryThreadGetsTheSame)
{
    constexpr int kThreads = 6;
    dynamic_array<int32_t> instanceIDs;
    for (int i = 0; i < 300; ++i)
        instanceIDs.push_back(MakeObject<GameObject>()->GetInstanceID());

    std::vector<ScriptingObjectPtr> found[kThreads];
    std::vector<std::thread> threads;
    for (auto& wrappers : found)
        threads.emplace_back(
            [&]
            {
                const ScopedThreadAttachCounted attach;
                // The threads share IDs and look up the objects themselves, so all of them race to
                // make the wrapper of the same object.
                for (const int32_t instanceID : instanceIDs)
                    wrappers.push_back(GetOrCreateScriptingWrapper(Object::IDToPointerThreadSafe(instanceID)));
            });
    for (std::thread& thread : threads)
        thread.join();
    for (const auto& wrappers : found)
        EXPECT_EQ(wrappers, found[0]);

    // The list now mixes 300 objects with wrappers, an ID that stands for no object, and one
    // object whose wrapper has to be made on the way.
    instanceIDs.push_back(0);
    instanceIDs.push_back(MakeObject<GameObject>()->GetInstanceID()); // which has no wrapper yet
    const ScriptingArrayPtr array = ScriptingWrappersForInstanceIDs(instanceIDs, GetCoreScriptingClasses().GameObject);
    // The array must keep the order of the IDs, and the element for 0 must report 0 again.
    for (uint32_t i = 0; i < instanceIDs.size(); ++i)
        EXPECT_EQ(GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(array, i)), instanceIDs[i]);
}

TEST_F(ScriptingWrappersTest, AreBoundOnceAndOutliveTheirObject)
{
    GameObject* gameObject = MakeObject<GameObject>();
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(gameObject);
    // A second script object of the right class, not yet tied to anything.
    const ScriptingObjectPtr late = scripting_object_new(GetCoreScriptingClasses().GameObject);
    // The object already has a wrapper, so that one is returned and the late one stays unbound.
    EXPECT_EQ(AttachManagedWrapper(late, gameObject), wrapper);
    EXPECT_EQ(GetCachedPtrFromScriptingWrapper(late), nullptr);
    EXPECT_EQ(GetCachedPtrFromScriptingWrapper(wrapper), gameObject);
    // Destroying the native object clears the pointer in its wrapper, after which the instance ID
    // reads as 0.
    DestroyObjectImmediate(gameObject);
    EXPECT_EQ(GetCachedPtrFromScriptingWrapper(wrapper), nullptr);
    EXPECT_EQ(GetInstanceIDFromScriptingWrapper(wrapper), 0);
}

TEST_F(ScriptingWrappersTest, NativeThingsMayKeepTheirScriptObject)
{
    const ScriptingClassPtr scriptClass = GetCoreScriptingClasses().GameObject;
    ScriptingGCHandle handle;
    // The first call makes the script object and stores it in the handle; the second finds it
    // there.
    const ScriptingObjectPtr wrapper = GetOrCreateHandleOwnedWrapper(handle, scriptClass);
    EXPECT_EQ(GetOrCreateHandleOwnedWrapper(handle, scriptClass), wrapper);
    EXPECT_EQ(GetScriptingObjectData<ScriptingGCHandle*>(wrapper), &handle);
    // The script object holds the address of a local variable, so this link is cut before the
    // handle lets go of it.
    GetScriptingObjectData<ScriptingGCHandle*>(wrapper) = nullptr;
    handle.ReleaseAndClear();

    // Made from the type alone, so the class is right but there is no native object behind it.
    const ScriptingObjectPtr unbound = CreateScriptingInstanceForNativeType(GameObject::GetClassType());
    EXPECT_EQ(scripting_object_get_class(unbound), scriptClass);
    EXPECT_FALSE(GetCachedPtrFromScriptingWrapper(unbound));

    ScriptingExceptionPtr exception = nullptr;
    // Any pointer that is not null will do here. The function returns true and sets the exception
    // just for null.
    EXPECT_FALSE(StoreNullReferenceException(&handle, exception, "%s", "there"));
    EXPECT_FALSE(exception);
    EXPECT_TRUE(StoreNullReferenceException(nullptr, exception, "%s", "missing"));
    EXPECT_TRUE(exception);
}
