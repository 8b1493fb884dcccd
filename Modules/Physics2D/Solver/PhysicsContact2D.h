#pragma once

#include "Modules/Physics2D/Solver/Collision/Manifold2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

struct PhysicsContact2D;

/// The impulses with which a step has kept two fixtures apart, for each point of their manifold.
struct ContactImpulse2D
{
    float normalImpulses[2];
    float tangentImpulses[2];
    int32_t pointCount;
};

/// Hears of all contacts of a world, on the thread that steps it. It may read the world, and disable contacts.
class ContactListener2D
{
public:
    virtual void BeginContact(PhysicsContact2D& contact) = 0;
    virtual void EndContact(PhysicsContact2D& contact) = 0;
    /// Called in each step, for contacts that touch and have no sensor; the solver hasn't seen the new manifold yet.
    virtual void PreSolve(PhysicsContact2D& contact) = 0;
    virtual void PostSolve(PhysicsContact2D& contact, const ContactImpulse2D& impulse) = 0;

protected:
    ~ContactListener2D() = default;
};

/// A contact's place in the list of one of its bodies.
struct ContactEdge2D
{
    PhysicsBody2D* other;
    PhysicsContact2D* contact;
    ContactEdge2D* previous = nullptr;
    ContactEdge2D* next = nullptr;
};

/// Two children of fixtures that are near to each other. It knows how they touch, and with what impulses they did last.
///
/// The contact manager makes one when the boxes of the two begin to overlap, and ends it when they no longer do.
struct PhysicsContact2D
{
    enum Flags : uint32_t
    {
        kIsland = 0x1, ///< is being solved in this step
        kTouching = 0x2,
        kEnabled = 0x4,       ///< may be solved; each update sets it again
        kFilter = 0x8,        ///< the filter has to be asked again
        kTimeOfImpact = 0x20, ///< `toi` holds
        kHeldDisabled = 0x40, ///< updates leave it disabled
        kContinuous = 0x80,   ///< in the list of those that watch for bullets
        kHasEffector = 0x100, ///< an effector knows it

        // The events of an update, which are kept until somebody tells of them.
        kTellDestroy = 0x10000,
        kTellTouchingChanged = 0x20000,
        kTellBegin = 0x40000,
        kTellPreSolve = 0x80000,
        kTellEnd = 0x100000,
        kTellMask = 0x1F0000
    };

    /// Makes a contact. Returns null for shapes that never touch: edges and chains. The fixtures may change places: the
    /// contact's fixtureA has the kind of shape that Evaluate wants first.
    static PhysicsContact2D* Create(PhysicsFixture2D& fixtureA, int32_t childIndexA, PhysicsFixture2D& fixtureB,
                                    int32_t childIndexB, BlockAllocator2D& allocator);
    /// Destroys a contact, and wakes the bodies if they touched.
    static void Destroy(PhysicsContact2D* contact, BlockAllocator2D& allocator);

    /// Finds the manifold of the two children where the transforms put them.
    virtual void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const = 0;

    /// Finds how the fixtures touch now, and tells the listener, if there is one.
    void Update(ContactListener2D* listener);

    // The two halves of Update. Jobs may run the first on several contacts at once: it changes nothing else.
    uint32_t UpdateManifold(); ///< returns flags of kTellMask
    void Tell(uint32_t changes, ContactListener2D* listener);

    bool HasFlags(uint32_t wanted) const { return (flags & wanted) == wanted; }
    bool IsAnyBodyMoving() const { return nodeA.other->IsMoving() || nodeB.other->IsMoving(); }
    PhysicsBody2D& GetBodyA() const { return *nodeB.other; }
    PhysicsBody2D& GetBodyB() const { return *nodeA.other; }
    void WakeBodies() const;

    /// Computes the friction and bounciness from both fixtures.
    void MixMaterials();

    // The members by which islands are gathered come first, so that they lie together.
    uint32_t flags = kEnabled;
    int32_t islandIndexA = -1; ///< of the bodies, while an island is solved
    int32_t islandIndexB = -1;
    const bool hasSensor;
    ContactEdge2D nodeA; ///< where body A has it: the other is body B
    ContactEdge2D nodeB;

    PhysicsFixture2D* const fixtureA;
    PhysicsFixture2D* const fixtureB;
    int32_t childIndexA;
    int32_t childIndexB;
    int32_t proxyIdA = -1; ///< of the children, in the broad phase
    int32_t proxyIdB = -1;

    Manifold2D manifold;
    float friction;
    float restitution;
    float tangentSpeed = 0; ///< of a moving surface

    float toi = 1; ///< the part of the step that passes before the two touch
    int32_t toiCount = 0;

    int32_t managerIndex = -1; ///< in the contact manager's list
    int32_t reportIndex = -1;  ///< in the record of what scripts will hear
    void* reportOwner = nullptr;
    PhysicsContact2D* previous = nullptr;
    PhysicsContact2D* next = nullptr;

protected:
    PhysicsContact2D(PhysicsFixture2D& a, int32_t indexA, PhysicsFixture2D& b, int32_t indexB);
    ~PhysicsContact2D() = default;
};

/// Finds where two shapes would touch if they were there; the normal points from A to B. Returns how many points there
/// are. This is for measurements: no world hears of it, and any thread may ask.
int32_t FindContactPoints(PhysicsFixture2D& fixtureA, int32_t childIndexA, const Transform2D& transformA,
                          PhysicsFixture2D& fixtureB, int32_t childIndexB, const Transform2D& transformB,
                          WorldManifold2D& points);
