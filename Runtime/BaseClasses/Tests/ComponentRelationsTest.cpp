#include "Runtime/BaseClasses/ComponentRelations.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TestClass.h"

#include <gtest/gtest.h>

namespace
{
// Stand-ins under the names of real classes, which live in modules.
TEST_CLASS(Rigidbody2D, Object, 5401)
TEST_CLASS(Collider, Object, 5402)
TEST_CLASS(BoxCollider, Collider, 5403)
TEST_CLASS(SoftBoxCollider, BoxCollider, 5404)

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

    const Types body = {&Rigidbody2D::GetClassType()};
    for (const NativeTypeRecord* type :
         {&Collider::GetClassType(), &BoxCollider::GetClassType(), &SoftBoxCollider::GetClassType()})
    {
        EXPECT_EQ(GetRequiredComponents(*type), body);
        EXPECT_EQ(GetConflictingComponents(*type), body);
        EXPECT_EQ(DoesComponentAllowMultipleInclusion(*type), type == &BoxCollider::GetClassType());
    }
    EXPECT_EQ(GetConflictingComponents(Rigidbody2D::GetClassType()), Types{&Collider::GetClassType()});
    EXPECT_TRUE(GetRequiredComponents(Rigidbody2D::GetClassType()).empty());
}
