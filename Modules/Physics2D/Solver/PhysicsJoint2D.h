#pragma once

#include "Modules/Physics2D/Solver/Mat33.h"
#include "Modules/Physics2D/Solver/SolverData2D.h"

#include <cmath>

class BlockAllocator2D;
class Joint2D;
struct PhysicsBody2D;
struct PhysicsJoint2D;

enum class JointType2D : int32_t
{
    kHinge = 1,
    kSlider = 2,
    kDistance = 3,
    kPulley = 4,
    kTarget = 5,
    kWheel = 7,
    kFixed = 8,
    kFriction = 9,
    kMaxDistance = 10,
    kRelative = 11
};

enum class SolverLimitState2D : int32_t
{
    kInactive,
    kAtLowerLimit,
    kAtUpperLimit,
    kEqualLimits
};

/// Describes a joint for PhysicsWorld2D::CreateJoint: see HingeJointDef2D and its like.
struct JointDef2D
{
    const JointType2D type;
    Joint2D* joint = nullptr; ///< the component that owns it
    PhysicsBody2D* bodyA = nullptr;
    PhysicsBody2D* bodyB = nullptr;
    bool collideConnected = false; ///< whether the two bodies may touch

protected:
    explicit JointDef2D(JointType2D jointType) : type(jointType) {}
    ~JointDef2D() = default;
};

/// A joint's place in the list of one of its bodies.
struct JointEdge2D
{
    PhysicsBody2D* other;
    PhysicsJoint2D* joint;
    JointEdge2D* previous;
    JointEdge2D* next;
};

/// A constraint between two bodies. It is solved together with the contacts of its island, in small corrections that
/// add up, and starts each step with the impulses of the last one.
///
/// The world makes and destroys joints. They check nothing: what a degenerate joint cannot solve, it leaves alone.
/// Their settings are for the main thread, between steps; those with a Set function wake the bodies when they change.
struct PhysicsJoint2D
{
    static PhysicsJoint2D* Create(const JointDef2D& definition, BlockAllocator2D& allocator);
    static void Destroy(PhysicsJoint2D* joint, BlockAllocator2D& allocator);

    virtual Vector2f GetAnchorA() const; ///< in the world
    virtual Vector2f GetAnchorB() const;

    /// The force that the joint has applied to body B in the last step, for one over its length.
    virtual Vector2f GetReactionForce(float inverseDt) const = 0;
    virtual float GetReactionTorque(float inverseDt) const = 0;
    /// Whether the joint won't do anything any more, because its settings were no numbers, or far too large.
    bool HasBadImpulses() const;
    void WakeBodies();

    // An island solves the joint through these. In each step, the first is called once, and then the others until all
    // are content.
    virtual void InitializeVelocityConstraints(const SolverData2D& data) = 0;
    virtual void SolveVelocityConstraints(const SolverData2D& data) = 0;
    /// Corrects the positions. Returns whether the joint is where it should be, but for the slop.
    virtual bool SolvePositionConstraints(const SolverData2D& data) { return true; }

    /// Reads the bodies, for the island that is going to be solved.
    void PrepareIsland();
    /// Tells the bodies how hard they are pulled. Without that, a light link of a loaded chain would swing over, and
    /// further in each step: it has to turn as one with more inertia. It does so for all its joints, since some would
    /// be stronger than others otherwise. Contacts don't know of it: joints that press, or turn their bodies by motors,
    /// limits or as sliders do, tell nothing, or machines would throw themselves about when they are stuck.
    void TellTension(const SolverData2D& data) const;
    void LimitTurnsUnderTension(const SolverData2D& data);

    const JointType2D type;
    const bool collideConnected;
    bool isInIsland = false;
    float solvedDt = 0; ///< the length of the step in which it was solved last: who sleeps keeps those impulses
    PhysicsJoint2D* previous = nullptr;
    PhysicsJoint2D* next = nullptr;
    PhysicsBody2D& bodyA;
    PhysicsBody2D& bodyB;
    JointEdge2D edgeA = {}; ///< in body A's list
    JointEdge2D edgeB = {};
    Joint2D* const joint;

protected:
    PhysicsJoint2D(const JointDef2D& definition, const Vector2f& anchorA, const Vector2f& anchorB);
    ~PhysicsJoint2D() = default;

    /// Stores a value, and wakes both bodies if it is a new one. Returns whether it was.
    template <class T>
    bool Change(T& field, const T& value)
    {
        if (field == value)
            return false;
        WakeBodies();
        field = value;
        return true;
    }

    /// Whether all numbers are valid. With bad ones, as scripts may set them, a joint moves nobody. Otherwise, all that
    /// hangs together would be lost.
    template <class... Floats>
    static bool AreUsable(Floats... values)
    {
        return std::isfinite(((values * values) + ...));
    }

    /// The bodies' velocities, while a joint changes them. They are written back at the end, but for frozen axes.
    struct Velocities
    {
        Velocities(const PhysicsJoint2D& ownJoint, const SolverData2D& ownData);
        ~Velocities();

        /// Pushes body B by P, turns it by LB, and does the opposite to body A.
        void Apply(const Vector2f& P, float LA, float LB)
        {
            vA -= joint.mA * P;
            wA -= joint.iA * LA;
            vB += joint.mB * P;
            wB += joint.iB * LB;
        }
        /// Applies an impulse at the ends of the lever arms.
        void ApplyAt(const Vector2f& P, float L = 0) { Apply(P, Cross(joint.rA, P) + L, Cross(joint.rB, P) + L); }
        /// The velocity of B's anchor, seen from A's.
        Vector2f GetAnchorVelocity() const { return vB + Cross(wB, joint.rB) - vA - Cross(wA, joint.rA); }

        Vector2f vA;
        Vector2f vB;
        float wA;
        float wB;
        const PhysicsJoint2D& joint;
        const SolverData2D& data;
    };

    /// These tell how far B's anchor is from A's, and how fast it moves, along an axis of body A. They may be called
    /// between steps, too.
    float GetTranslationAlong(const Vector2f& localAxisA) const;
    float GetSpeedAlong(const Vector2f& localAxisA) const;

    SolverPosition2D& GetPositionA(const SolverData2D& data) const { return data.positions[islandIndexA]; }
    SolverPosition2D& GetPositionB(const SolverData2D& data) const { return data.positions[islandIndexB]; }
    /// Finds the lever arms. Returns the way from A's anchor to B's.
    Vector2f UpdateLeverArms(const SolverData2D& data);
    /// Changes the positions as Velocities::Apply changes the velocities.
    void Move(const SolverData2D& data, const Vector2f& P, float LA, float LB) const;
    void MoveAt(const SolverData2D& data, const Vector2f& P, float L = 0) const;
    /// The matrix that tells how much an impulse between the anchors moves them apart.
    Mat22 GetPointMatrix() const;
    /// The matrix for an impulse that turns the bodies, too.
    Mat33 GetPoseMatrix() const;
    /// The inverse of the mass that an impulse along one direction feels.
    float GetInverseMassAlong(const Vector2f& direction) const;
    float GetInertiaSum() const { return iA + iB; }

    /// The share of its last impulses that counts in this step.
    float GetWarmStart(const TimeStep2D& step) const
    {
        return step.warmStarting && solvedDt > 0 ? step.dt / solvedDt : 0;
    }

    /// A damped spring. It takes the place of a rigid constraint with this mass and error.
    struct Spring
    {
        Spring(float inverseMass, float error, float frequency, float dampingRatio, float h);

        float gamma; ///< how far the spring gives way
        float bias;
        float mass;
    };

    Vector2f localAnchorA; ///< seen from the bodies
    Vector2f localAnchorB;

    // The bodies in this step, by the names that formulas give them.
    int32_t islandIndexA = -1;
    int32_t islandIndexB = -1;
    float mA = 0, mB = 0; ///< inverse masses
    float iA = 0, iB = 0; ///< inverse inertias
    Vector2f localCenterA;
    Vector2f localCenterB;
    Vector2f linearFactorsA;
    Vector2f linearFactorsB;
    Vector2f rA; ///< lever arms: from the centres of mass to the anchors
    Vector2f rB;
};
