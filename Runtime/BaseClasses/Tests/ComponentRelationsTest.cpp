#include "Runtime/BaseClasses/ComponentRelations.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TestClass.h"

#include <gmock/gmock.h>

namespace
{
// Stands in under the name of a real class, which lives in a module.
TEST_CLASS(Rigidbody2D, Object, 5401)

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
    const Types body = {&Rigidbody2D::GetClassType()};
    for (const NativeTypeRecord* type : {&collider, &boxCollider})
    {
        EXPECT_EQ(GetRequiredComponents(*type), body);
        EXPECT_EQ(GetConflictingComponents(*type), body);
        EXPECT_EQ(DoesComponentAllowMultipleInclusion(*type), type == &boxCollider);
    }
    EXPECT_THAT(GetConflictingComponents(Rigidbody2D::GetClassType()), testing::Contains(&collider));
    EXPECT_TRUE(GetRequiredComponents(Rigidbody2D::GetClassType()).empty());
}
