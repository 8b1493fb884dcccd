#include "Modules/Animation/Constraints/AimConstraint.h"
#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Constraints/LookAtConstraint.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/RotationConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr uint32_t kX = 1, kY = 2, kZ = 4;

/// Compares with a tolerance, and prints what it has.
struct Near
{
    friend bool operator==(const Near& a, const Near& b)
    {
        return Magnitude(a.vector - b.vector) <= 2e-5F * std::max(1.0F, Magnitude(b.vector));
    }
    friend std::ostream& operator<<(std::ostream& stream, const Near& v)
    {
        return stream << v.vector.x << ", " << v.vector.y << ", " << v.vector.z;
    }

    Vector3f vector;
};

struct ConstraintTest : testing::Test, AnimationSystem
{
    static Transform& MakeTransform(const Vector3f& position, Transform* parent = nullptr)
    {
        Transform& transform = *MakeGameObject("", position).GetTransform();
        if (parent)
            transform.SetParent(parent);
        transform.SetLocalPosition(position);
        return transform;
    }

    /// Adds a constraint to the transform's game object, or to a new one.
    template <class T>
    static T& Constrain(std::initializer_list<ConstraintSource> sources, Transform* transform = nullptr)
    {
        T& constraint = Add<T>((transform ? *transform : MakeTransform(Vector3f::kZero)).GetGameObject());
        constraint.SetSources({sources.begin(), sources.size()});
        constraint.SetActive(true);
        return constraint;
    }

    static Transform& Update(const IConstraint& constraint)
    {
        ConstraintManager::Get().Update();
        return constraint.GetTransform();
    }
    static Near GetPosition(const IConstraint& constraint) { return {Update(constraint).GetLocalPosition()}; }
    static Near GetScale(const IConstraint& constraint) { return {Update(constraint).GetLocalScale()}; }
    /// The directions of its z and y axes.
    static std::pair<Near, Near> GetForwardAndUp(const IConstraint& constraint)
    {
        const Quaternionf rotation = Update(constraint).GetRotation();
        return {{RotateVectorByQuat(rotation, Vector3f::kZAxis)}, {RotateVectorByQuat(rotation, Vector3f::kYAxis)}};
    }
};
} // namespace

TEST_F(ConstraintTest, Positions)
{
    const Transform& a = MakeTransform(Vector3f(2, 0, 0));
    const Transform& b = MakeTransform(Vector3f(0, 4, 0));

    PositionConstraint& single = Constrain<PositionConstraint>({{&a, 0.5F}});
    EXPECT_EQ(GetPosition(single), Near{Vector3f(1, 0, 0)}); // its weight is not raised to 1
    PositionConstraint& both = Constrain<PositionConstraint>({{&a, 2}, {&b, 2}});
    EXPECT_EQ(GetPosition(both), Near{Vector3f(1, 2, 0)});
    both.SetOffset(Vector3f(0, 0, 8));
    both.SetAtRest(Vector3f(3, 2, 4));
    both.SetWeight(0.5F);
    EXPECT_EQ(GetPosition(both), Near{Vector3f(2, 2, 6)});
    both.SetAxes(kX | 8); // there is no fourth
    both.SetWeight(1.5F); // counts as 1
    EXPECT_EQ(GetPosition(both), Near{Vector3f(1, 2, 6)});

    // Nothing to follow: at rest, on all axes.
    both.SetSource(0, {&a, -2});
    EXPECT_EQ(GetPosition(both), Near{Vector3f(3, 2, 4)});
    both.SetActive(false);
    both.GetTransform().SetLocalPosition(Vector3f::kOne);
    EXPECT_EQ(GetPosition(both), Near{Vector3f::kOne});
}

TEST_F(ConstraintTest, Rotations)
{
    Transform& a = MakeTransform(Vector3f::kZero);
    Transform& b = MakeTransform(Vector3f::kZero);
    a.SetLocalEulerAngles(Vector3f(0, 90, 0));
    b.SetLocalEulerAngles(Vector3f(0, 30, 0));
    const auto getAngles = [](const IConstraint& constraint) { return Near{Update(constraint).GetLocalEulerAngles()}; };

    RotationConstraint& rotation = Constrain<RotationConstraint>({{&a, 1e-7F}, {&b, 1}});
    EXPECT_EQ(getAngles(rotation), Near{Vector3f(0, 30, 0)});
    rotation.SetOffset(Vector3f(10, 0, 0));
    rotation.SetAxes(kY | kZ);
    EXPECT_EQ(getAngles(rotation), Near{Vector3f(0, 30, 0)});
    rotation.SetAxes(kX);
    EXPECT_EQ(getAngles(rotation), Near{Vector3f(10, 30, 0)});
    rotation.SetSource(0, {&a, 0});
    rotation.SetSource(1, {&b, 0});
    rotation.SetAtRest(Vector3f(0, 0, 45));
    EXPECT_EQ(getAngles(rotation), Near{Vector3f(0, 0, 45)});
}

TEST_F(ConstraintTest, Scales)
{
    Transform& large = MakeTransform(Vector3f::kZero);
    Transform& small = MakeTransform(Vector3f::kZero);
    large.SetLocalScale(Vector3f(4, -4, 4));

    ScaleConstraint& scale = Constrain<ScaleConstraint>({{&large, 1}, {&small, 1}});
    EXPECT_EQ(GetScale(scale), Near{Vector3f(2, -2, 2)});
    scale.SetOffset(Vector3f(-2, 2, 1)); // of two signs, none is left
    EXPECT_EQ(GetScale(scale), Near{Vector3f(4, -4, 2)});
    scale.SetSources(std::array{ConstraintSource{&large, 0.5F}, ConstraintSource{&small, 0.5F}});
    EXPECT_EQ(GetScale(scale), Near{Vector3f(8, -8, 2)});
    scale.SetSources(std::array{ConstraintSource{&small, 1}});
    EXPECT_EQ(GetScale(scale), Near{Vector3f(-2, 2, 1)});

    large.SetLocalScale(Vector3f(2, 0, 1)); // as a parent: what has no extent leaves none
    scale.SetOffset(Vector3f::kOne);
    scale.GetTransform().SetParent(&large);
    EXPECT_EQ(GetScale(scale), Near{Vector3f(0.5F, 0, 1)});

    scale.SetSources(std::array{ConstraintSource{&small, 0.001F}}); // much too large: 1
    scale.SetOffset(Vector3f(9, 1, 1));
    EXPECT_EQ(GetScale(scale), Near{Vector3f(1, 0, 1)});
}

namespace
{
struct AimCase
{
    Vector3f target;
    int32_t upType;
    Vector3f forward, up;
};
} // namespace

TEST_F(ConstraintTest, Aims)
{
    Transform& target = MakeTransform(Vector3f::kZero);
    Transform& upObject = MakeTransform(Vector3f(-3, 0, 0));
    upObject.SetLocalEulerAngles(Vector3f(0, 0, 180));
    AimConstraint& aim = Constrain<AimConstraint>({{&target, 1}});
    aim.SetWorldUpObject(&upObject);

    const Vector3f x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    const AimCase cases[] = {
        {z * 5, kWorldUpIsUp, z, y},
        {-z * 5, kWorldUpIsUp, -z, y},
        {x * 5, kWorldUpIsUp, x, y},
        {y * 5, kWorldUpIsUp, y, -z},                 // up is no help: the shortest way
        {Vector3f(1e-6F, 5, 0), kWorldUpIsUp, y, -z}, // nor here
        {z * 5, kWorldUpIsTowardsObject, z, -x},
        {z * 5, kWorldUpTurnsWithObject, z, -y}, // half a turn of the head
        {-z * 5, kWorldUpIsNone, -z, y},
        {Vector3f::kZero, kWorldUpIsUp, z, y}, // it is there already
    };
    for (const AimCase& c : cases)
    {
        target.SetPosition(c.target);
        aim.SetWorldUpType(c.upType);
        EXPECT_EQ(GetForwardAndUp(aim), std::pair(Near{c.forward}, Near{c.up})) << c.upType;
    }

    LookAtConstraint& look = Constrain<LookAtConstraint>({{&target, 1}});
    target.SetPosition(x);
    look.SetRoll(90);
    EXPECT_EQ(Near{look.GetUpVector()}, Near{-x});
    EXPECT_EQ(GetForwardAndUp(look).first, Near{x});
    EXPECT_EQ(GetForwardAndUp(look).second, Near{-z}) << "its own up is at its side";
}

TEST_F(ConstraintTest, FollowsLikeAChild)
{
    Transform& parent = MakeTransform(Vector3f(1, 2, 3));
    parent.SetLocalEulerAngles(Vector3f(0, 90, 0));
    ParentConstraint& child = Constrain<ParentConstraint>({{}, {&parent, 1}});
    child.SetTranslationOffset(0, Vector3f(9, 9, 9)); // of a source that there isn't
    child.SetTranslationOffset(1, Vector3f(0, 0, 1));
    EXPECT_EQ(GetPosition(child), Near{Vector3f(2, 2, 3)});
    EXPECT_EQ(GetForwardAndUp(child).first, Near{Vector3f(1, 0, 0)});
    child.SetRotationOffset(1, Vector3f(0, 90, 0));
    EXPECT_EQ(GetForwardAndUp(child).first, Near{Vector3f(0, 0, -1)});

    // The offsets go with their sources. Scripts may leave some out.
    child.RemoveSource(2);
    child.RemoveSource(0);
    EXPECT_EQ(child.GetTranslationOffsets(), ParentConstraint::Offsets({Vector3f(0, 0, 1)}));
    EXPECT_EQ(child.AddSource({&parent, 1}), 1);
    EXPECT_EQ(child.GetRotationOffsets(), ParentConstraint::Offsets({Vector3f(0, 90, 0), Vector3f::kZero}));
    child.SetTranslationOffsets({});
    EXPECT_EQ(GetPosition(child), Near{Vector3f(1, 2, 3)});
    child.AddSource({});
    EXPECT_EQ(child.GetTranslationOffsets().size(), 3u);
}

// Whatever the parents do, in the world the transform is where its sources are.
TEST_F(ConstraintTest, WorksInAnyHierarchy)
{
    std::mt19937 random(7);
    const auto makeVector = [&](float size)
    {
        std::uniform_real_distribution<float> number(-size, size);
        return Vector3f(number(random), number(random), number(random));
    };
    for (int round = 0; round < 50; ++round)
    {
        Transform* leaves[4];
        for (Transform*& leaf : leaves)
        {
            leaf = nullptr;
            for (int depth = 0; depth < 4; ++depth)
            {
                leaf = &MakeTransform(makeVector(3), leaf);
                leaf->SetLocalEulerAngles(makeVector(180));
                const float size = 0.5F + std::abs(makeVector(2).x);
                leaf->SetLocalScale(Vector3f(random() % 4 ? size : -size, size, random() % 4 ? size : -size));
            }
        }
        Constrain<PositionConstraint>({{leaves[0], 1}, {leaves[1], 3}}, leaves[2]);
        Constrain<RotationConstraint>({{leaves[1], 1}}, leaves[2]);
        Constrain<AimConstraint>({{leaves[0], 1}}, leaves[3]);
        ConstraintManager::Get().Update();

        const Vector3f middle = leaves[0]->GetPosition() * 0.25F + leaves[1]->GetPosition() * 0.75F;
        EXPECT_LT(Magnitude(leaves[2]->GetPosition() - middle), 1e-3F);
        EXPECT_LT(AngularDistance(leaves[2]->GetRotation(), leaves[1]->GetRotation()), 2e-3F);
        const Vector3f direction = Normalize(leaves[0]->GetPosition() - leaves[3]->GetPosition());
        const Vector3f forward = RotateVectorByQuat(leaves[3]->GetRotation(), Vector3f::kZAxis);
        EXPECT_LT(Magnitude(forward - direction), 1e-3F);
        for (const Transform* leaf : {leaves[2], leaves[3]})
            DestroyObjectImmediate(&leaf->GetGameObject());
    }
}

TEST_F(ConstraintTest, RemembersItsPlaceAtRest)
{
    Transform& transform = MakeTransform(Vector3f(1, 2, 3));
    PositionConstraint& constraint = Constrain<PositionConstraint>({{}}, &transform);
    EXPECT_EQ(constraint.GetAtRest(), Vector3f(1, 2, 3));
    LookAtConstraint& look = Constrain<LookAtConstraint>({{}}, &transform);
    look.SetRoll(180);

    // Copies of copies rest there, too, wherever their sources hold them.
    constraint.SetSources(std::array{ConstraintSource{&MakeTransform(Vector3f(9, 2, 3)), 1}});
    constraint.SetWeight(0.5F);
    GameObject* copy = &transform.GetGameObject();
    for (int i = 0; i < 3; ++i)
    {
        ConstraintManager::Get().Update();
        EXPECT_EQ(Near{copy->GetTransform()->GetLocalPosition()}, Near{Vector3f(5, 2, 3)});
        copy = dynamic_object_cast<GameObject>(CloneObject(*copy));
        EXPECT_EQ(Near{copy->GetComponent<LookAtConstraint>()->GetUpVector()}, Near{look.GetUpVector()});
    }
    constraint.SetSources({});
    constraint.AddSource({});
    EXPECT_EQ(GetPosition(constraint), Near{Vector3f(1, 2, 3)});
}
