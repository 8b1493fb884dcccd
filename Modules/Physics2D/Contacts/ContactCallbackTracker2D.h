#pragma once

#include "Modules/Physics2D/Contacts/CollisionPair2D.h"
#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Runtime/Core/HashMap.h"

#include <utility>

class Component;
class MessageIdentifier;

/// The instance IDs of two colliders, the lower one first.
using ColliderPairID = std::pair<int32_t, int32_t>;
struct HashColliderPairID
{
    uint32_t operator()(const ColliderPairID& pair) const;
};
ColliderPairID GetColliderPairID(const Collider2D& a, const Collider2D& b);

/// Notes which colliders of a scene touch while it is stepped, and tells scripts afterwards:
///
///     void OnCollisionEnter2D(Collision2D* collision), OnCollisionStay2D, OnCollisionExit2D
///     void OnTriggerEnter2D(Collider2D* other), OnTriggerStay2D, OnTriggerExit2D
///
/// Both colliders hear of it, and their bodies. Main thread only.
class ContactCallbackTracker2D final : public ContactListener2D
{
public:
    ContactCallbackTracker2D() = default;
    ~ContactCallbackTracker2D();

    // --- From the solver ---

    void BeginStep() { ++m_Step; }
    void BeginContact(PhysicsContact2D& contact) override;
    void EndContact(PhysicsContact2D& contact) override;
    void PreSolve(PhysicsContact2D& contact) override;
    void PostSolve(PhysicsContact2D& contact, const ContactImpulse2D& impulse) override;

    // --- For those who ask what touches ---

    /// Whether the layers of both colliders want scripts to hear of the contact.
    static bool IsToldOf(const PhysicsContact2D& contact);
    const dynamic_array<CollisionPair2D*>& GetPairs() const { return m_Pairs; }
    /// Calls the function for the pairs of one collider or body, in the same order.
    template <class Partner>
    dynamic_array<CollisionPair2D*> GetPairsOf(const Partner& partner) const;
    CollisionPair2D* FindPair(const Collider2D& a, const Collider2D& b) const;

    // --- For colliders ---

    /// Holds messages back while a collider or body is taken apart. Scripts would hear of it too early, and might put
    /// it together again. They hear when this ends.
    class Silence
    {
    public:
        explicit Silence(ContactCallbackTracker2D& tracker);
        ~Silence();
        Silence(const Silence&) = delete;

    private:
        ContactCallbackTracker2D& m_Tracker;
        const bool m_WasSending;
    };

    void FlagForRecreation(const Collider2D& collider);
    /// Called when the collider has no shapes any more, or they are going to belong to another body. Scripts hear that
    /// its touches have ended after the next step, even if they begin again in it.
    void EndPairs(const Collider2D& collider);
    /// Forgets what touches the collider, without telling anybody.
    void RemovePairs(const Collider2D& collider);
    /// Called when the body is about to go. It hears first which of its touches have ended, including those of
    /// colliders that have left it.
    void ForgetBody(const Rigidbody2D& body);

    /// Tells scripts what has happened since the last time, and forgets pairs that have ended. What scripts cause
    /// meanwhile is told afterwards.
    void SendCallbacks();
    void SendCallbacks(const Collider2D& collider); ///< only tells of what touches this collider

private:
    struct Message
    {
        const MessageIdentifier* identifier;
        CollisionPair2D pair; // a copy: the pair itself may end before it is told
    };
    /// The messages of a part of the pairs.
    struct Messages
    {
        dynamic_array<Message> triggers{kMemTempJobAlloc};
        dynamic_array<Message> collisions{kMemTempJobAlloc};
        dynamic_array<CollisionPair2D*> ended{kMemTempJobAlloc};
    };

    CollisionPair2D& AddPair(const PhysicsContact2D& contact, Collider2D& a, Collider2D& b);
    void RemovePair(CollisionPair2D* pair);
    template <class Partner>
    void Link(CollisionPair2D& pair, const Partner& partner);
    template <class Partner>
    void Unlink(CollisionPair2D& pair, const Partner& partner);
    static void RemoveEntry(CollisionPair2D& pair, int32_t index);
    void StartStep(ContactEntry2D& entry) const;
    void Compile(CollisionPair2D& pair, bool tellsOfLostShapes, Messages& messages) const;
    static void AddMessage(const CollisionPair2D& pair, CollisionPair2D::State state, Messages& messages);
    void CompileAll(dynamic_array<Messages>& parts, bool tellsOfLostShapes);
    template <class Partner>
    void SendCallbacksOf(const Partner& partner);
    void SendAll(dynamic_array<Messages>& parts);
    void SendOutbox();
    static void Send(const Message& message);

    uint32_t m_Step = 0;
    BlockAllocator2D m_Allocator{kMemPhysics2D};
    dynamic_array<CollisionPair2D*> m_Pairs{kMemPhysics2D};
    core::hash_map<ColliderPairID, CollisionPair2D*, HashColliderPairID> m_PairsByID{kMemPhysics2D};
    core::hash_map<const Component*, CollisionPair2D*> m_FirstPairs{kMemPhysics2D}; // of each collider and body
    dynamic_array<Message> m_Outbox{kMemPhysics2D};
    bool m_IsSending = false;
};
