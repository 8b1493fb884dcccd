/*
 * Checks that each registered listener gets the changes for itself, and that taking them empties
 * its store. A release cancels an earlier change of the same resource, while a change after a
 * release leaves both on record, so that the listener knows to drop the old one first.
 */
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"

#include <gtest/gtest.h>

TEST(BatchRendererGroupChangeRegistry, KeepsChangesForEachListener)
{
    BatchRendererGroupChangeRegistry registry;
    registry.NotifyChanged(kRenderResourceMesh, 1); // nobody listens
    const uint32_t a = registry.Register();
    const uint32_t b = registry.Register();
    registry.NotifyChanged(kRenderResourceMaterial, 2);
    registry.NotifyReleased(kRenderResourceMaterial, 2);
    registry.NotifyChanged(kRenderResourceMesh, 3);
    registry.NotifyReleased(kRenderResourceMesh, 3);
    registry.NotifyChanged(kRenderResourceMesh, 3); // loaded again

    RenderResourceChanges changes;
    for (const uint32_t id : {a, b})
    {
        SCOPED_TRACE(id);
        registry.TakeChanges(id, changes);
        EXPECT_TRUE(changes.changed[kRenderResourceMaterial].empty());
        EXPECT_TRUE(changes.released[kRenderResourceMaterial].contains(2));
        EXPECT_TRUE(changes.changed[kRenderResourceMesh].contains(3));
        EXPECT_TRUE(changes.released[kRenderResourceMesh].contains(3));
        // Only mesh 3 counts: mesh 1 changed before either listener was there.
        EXPECT_EQ(changes.changed[kRenderResourceMesh].size(), 1u);
        registry.TakeChanges(id, changes);
        EXPECT_TRUE(changes.released[kRenderResourceMesh].empty());
    }
    registry.Unregister(a);
    // Doing it twice is allowed, and the id is free for the next listener.
    registry.Unregister(a);
    EXPECT_EQ(registry.Register(), a);
}
