/*
 * Checks that the shared storage counts references through copying, assignment and destruction.
 */
#include "Runtime/BaseClasses/AssetReference.h"

#include <gtest/gtest.h>

TEST(AssetReference, CountsWhoRefersToAnAsset)
{
    const core::hash_map<int32_t, int32_t>& counts = AssetReferenceStorage::Get().GetCounts();
    const auto countOf = [&](int32_t instanceID)
    {
        const auto found = counts.find(instanceID);
        return found != counts.end() ? found->second : 0;
    };
    {
        AssetReference first(8), second(first), none;
        EXPECT_EQ(countOf(8), 2);
        // Neither assigning to itself nor taking over an equal reference may change the count.
        first = *&first;
        first = second;
        EXPECT_EQ(countOf(8), 2);
        first = AssetReference(10);
        EXPECT_EQ(countOf(8), 1);
        second = none;
        EXPECT_EQ(countOf(8), 0);
        EXPECT_EQ(countOf(10), 1);
    }
    // Stronger than countOf: entries that fall to zero must be removed.
    EXPECT_TRUE(counts.empty());
}
