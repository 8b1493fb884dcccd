/*
 * Checks that requirements and conflicts between components pass from a base class to derived
 * ones, while the permission to have several on one game object is decided per class.
 */
#include "Runtime/BaseClasses/ComponentRelations.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Tests/Support/ObjectSystem.h"

#include <gmock/gmock.h>

namespace
{
// BoxCollider gets the same requirement directly and through Collider, and "Nothing" stands for a
// class that isn't registered, once on either side.
constexpr ComponentRequirement kRequirements[] = {
    {"BoxCollider", "Rigidbody2D"}, {"Collider", "Rigidbody2D"}, {"Collider", "Nothing"}, {"Nothing", "Collider"}};

struct ComponentRelationsTest : testing::Test, ObjectSystem
{
};

using Types = dynamic_array<const NativeTypeRecord*>;
} // namespace

TEST_F(ComponentRelationsTest, DerivedClassesInheritAllButBeingMany)
{
    static Module module{.requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);

    const NativeTypeRecord& collider = *TypeRegistry::FindTypeByName("Collider");
    const NativeTypeRecord& boxCollider = *TypeRegistry::FindTypeByName("BoxCollider");
    const NativeTypeRecord& body = *TypeRegistry::FindTypeByName("Rigidbody2D");
    for (const NativeTypeRecord* type : {&collider, &boxCollider})
    {
        // Exactly one entry: the repeated requirement is merged and the unknown class dropped.
        EXPECT_EQ(GetRequiredComponents(*type), Types{&body});
        EXPECT_THAT(GetConflictingComponents(*type), testing::Contains(&body));
        EXPECT_EQ(DoesComponentAllowMultipleInclusion(*type), type == &boxCollider);
    }
    // Conflicts hold in both directions, requirements in one.
    EXPECT_THAT(GetConflictingComponents(body), testing::Contains(&collider));
    EXPECT_TRUE(GetRequiredComponents(body).empty());
}
