/*
 * Tests how ids of objects stored by reference are given and looked up, through the functions for
 * scripts and in the registry itself. The first test gives one object the id 5 and then tries
 * assignments that conflict with it or break another rule. The second replaces a runtime function
 * for a moment to imitate an object that was collected.
 */
#include "Runtime/Mono/Serialization/ManagedReferenceUtility.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Scripting.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <utility>

struct ManagedReferenceUtilityTest : testing::Test, ScriptingSystem
{
};

TEST_F(ManagedReferenceUtilityTest, KeepsTheIdsThatScriptsGive)
{
    const int32_t host = MakeObject<MonoBehaviour>()->GetInstanceID();
    const int32_t asset = MakeObject<MonoScript>()->GetInstanceID();
    const ScriptingObjectPtr node = CreateScriptingObjectConstructed(FindGameClass("Game.Node"));
    const ScriptingObjectPtr other = CreateScriptingObjectConstructed(FindGameClass("Game.Node"));
    const ScriptingObjectPtr plain = CreateScriptingObjectConstructed(FindGameClass("Game.SelectedFields"));

    CapturedLog log;
    EXPECT_EQ(GetManagedReferenceIdForObject(host, node), kNoRefId);
    EXPECT_TRUE(SetManagedReferenceIdForObject(host, node, 5));
    // Giving an object the id that it already has counts as success and logs nothing.
    EXPECT_TRUE(SetManagedReferenceIdForObject(host, node, 5));
    EXPECT_EQ(GetManagedReferenceIdForObject(host, node), 5);
    EXPECT_EQ(GetManagedReferenceIdForObject(host, nullptr), kNullRefId);
    EXPECT_EQ(GetManagedReference(host, 5), node);
    EXPECT_EQ(GetManagedReferenceIdsForObject(host), dynamic_array<RefId>{5});
    // An unknown host is refused silently, which the empty log below confirms, whereas the cases
    // further down each bring a message.
    EXPECT_FALSE(SetManagedReferenceIdForObject(0, node, 5));
    EXPECT_EQ(log.TakeText(), "");

    // The first two cases depend on the id 5 given above: one wants a second id for the same
    // object, the other wants that id for a different object.
    const struct
    {
        int32_t host;
        ScriptingObjectPtr object;
        RefId id;
        const char* error;
    } cases[] = {
        {host, node, 6,
         "The provided object cannot be assigned managed reference ID 6 because it is already assigned ID 5.\n"},
        {host, other, 5, "SerializeReference error - RefId 5 is already assigned to a different object\n"},
        {host, other, -3,
         "Negative managed reference IDs are reserved and cannot be set using SetManagedReferenceIdForObject.\n"},
        {host, plain, 7,
         "The provided object cannot be assigned a managed reference ID because it cannot be serialized on a "
         "[SerializeReference] field.\n"},
        {asset, node, 8,
         "The object does not support [SerializeReference]. Check that it derives from a supported type, for example "
         "MonoBehaviour or ScriptableObject.\n"},
    };
    for (const auto& test : cases)
    {
        EXPECT_FALSE(SetManagedReferenceIdForObject(test.host, test.object, test.id));
        EXPECT_EQ(log.TakeText(), test.error);
    }
}

TEST_F(ManagedReferenceUtilityTest, AnObjectMayLieWhereACollectedOneDid)
{
    const ScriptingObjectPtr node = CreateScriptingObjectConstructed(FindGameClass("Game.Node"));
    ManagedReferenceRegistry registry;
    registry.Register(5, node);
    // A handle of 0 means that no weak reference could be made. The real function is put back
    // right after the one call that needs this.
    const auto watch = std::exchange(trenox_gchandle_new_weakref, [](TrenoxObject*, bool) { return 0u; });
    registry.Register(9, node); // cannot be watched, as if it had gone at once
    trenox_gchandle_new_weakref = watch;
    // Both entries hold the same address, but the one for 9 has no live handle, so the lookup must
    // answer with 5.
    EXPECT_EQ(registry.GetRefId(node), 5);
}
