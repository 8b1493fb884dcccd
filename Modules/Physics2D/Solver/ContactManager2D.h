#pragma once

#include "Modules/Physics2D/Solver/BroadPhase2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"

class BlockAllocator2D;
struct FixtureProxy2D;

/// Decides which fixtures may touch at all. Several jobs may ask at once.
class CollisionFilter2D
{
public:
    virtual bool ShouldCollide(const PhysicsFixture2D& fixtureA, const PhysicsFixture2D& fixtureB) const = 0;

protected:
    ~CollisionFilter2D() = default;
};

/// Keeps a world's contacts: makes one for each pair that the broad phase finds and the filter allows, and ends it when
/// the two are apart again.
class ContactManager2D
{
public:
    explicit ContactManager2D(BlockAllocator2D& allocator);

    void FindNewContacts();

    /// Updates the contacts of moving bodies, and ends those whose fixtures are apart or have been forbidden to touch.
    void Collide();

    void Destroy(PhysicsContact2D* contact);
    /// Destroys all contacts. Pairs of fixtures that have moved since are forgotten, too.
    void DestroyAll();
    void DestroyBodyContacts(PhysicsBody2D& body);
    void DestroyFixtureContacts(PhysicsFixture2D& fixture);

    /// Asks the filter again about all that the fixture touches or may touch.
    void RefilterFixture(PhysicsFixture2D& fixture);
    /// Asks the filter again about the contacts between two bodies.
    void RefilterContactsBetween(const PhysicsBody2D& bodyA, const PhysicsBody2D& bodyB);
    void TouchProxies(const PhysicsFixture2D& fixture);
    /// Called when the body has become a bullet, or is none any more.
    void UpdateLists(const PhysicsBody2D& body);

    BroadPhase2D broadPhase;
    PhysicsContact2D* contacts = nullptr; ///< all contacts, the newest first
    dynamic_array<PhysicsContact2D*> normalContacts;
    int32_t sensorContactCount = 0;
    dynamic_array<PhysicsContact2D*> continuousContacts; ///< with bullets: their times of impact are looked for
    const CollisionFilter2D* filter = nullptr;           ///< null stands for the filter by categories, masks and groups
    ContactListener2D* listener = nullptr;

private:
    void AddPair(const FixtureProxy2D& proxyA, const FixtureProxy2D& proxyB);
    /// Links a contact that has just been made into the world, and wakes its bodies, but for those that were created
    /// asleep.
    void AddContact(PhysicsContact2D& contact);
    /// Whether the two may have a contact, and don't have one yet.
    bool IsNewPair(const FixtureProxy2D& proxyA, const FixtureProxy2D& proxyB) const;

    dynamic_array<PhysicsContact2D*>& GetList(const PhysicsContact2D& contact);
    void AddToList(PhysicsContact2D& contact);
    void RemoveFromList(PhysicsContact2D& contact);

    uint32_t Update(PhysicsContact2D& contact) const;
    bool IsStillAllowed(const PhysicsContact2D& contact) const;
    bool ShouldCollide(const PhysicsFixture2D& fixtureA, const PhysicsFixture2D& fixtureB) const;
    template <class Predicate>
    void DestroyContactsIf(PhysicsBody2D& body, const Predicate& predicate);

    struct Change
    {
        PhysicsContact2D* contact;
        uint32_t changes;
    };
    BlockFindings2D<Change> m_Changes[2]; // the changes of the two lists, within Collide
    BlockAllocator2D& m_Allocator;
};
