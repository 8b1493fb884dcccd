/*
 * Turns the solver's contact callbacks into enter, stay and exit messages for scripts.
 * BeginContact, PreSolve, PostSolve and EndContact update a CollisionPair2D, which a contact finds
 * through reportOwner, and its entry there through reportIndex. Sending compiles pairs into
 * messages, moves them to their next state, queues copies in m_Outbox, removes ended pairs and
 * only then calls scripts. AddPair and RemovePair keep the list, the map by instance IDs and the
 * linked lists per collider and body in step.
 */
#include "Modules/Physics2D/Contacts/ContactCallbackTracker2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Contacts/CollisionMessages2D.h"
#include "Modules/Physics2D/Effectors/Effector2D.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <utility>

uint32_t HashColliderPairID::operator()(const ColliderPairID& pair) const
{
    // The second ID goes through uint32_t because a negative one would otherwise be sign-extended
    // and overwrite the first ID's half. The IDs (-2, 5) become 0xFFFFFFFE00000005.
    return core::hash<uint64_t>()(uint64_t(uint32_t(pair.first)) << 32 | uint32_t(pair.second));
}

ColliderPairID GetColliderPairID(const Collider2D& a, const Collider2D& b)
{
    // Sorting makes the key independent of which fixture is A: the IDs 7 and 3 give (3, 7) either
    // way round. The list form of minmax returns values, so nothing refers to the temporaries.
    return std::minmax({a.GetInstanceID(), b.GetInstanceID()});
}

ContactEntry2D ContactEntry2D::GetMirrored() const
{
    // Points, separations and impulses read the same from both sides, so only what has a direction
    // is turned round.
    ContactEntry2D mirrored = *this;
    mirrored.isSwapped = !isSwapped;
    mirrored.normal = -normal;
    for (Vector2f& velocity : mirrored.relativeVelocities)
        velocity = -velocity;
    return mirrored;
}

ContactCallbackTracker2D::~ContactCallbackTracker2D()
{
    for (CollisionPair2D* pair : m_Pairs)
        m_Allocator.Delete(pair);
}

// --- Pairs ---

CollisionPair2D* ContactCallbackTracker2D::FindPair(const Collider2D& a, const Collider2D& b) const
{
    const auto found = m_PairsByID.find(GetColliderPairID(a, b));
    return found != m_PairsByID.end() ? found->second : nullptr;
}

static CollisionPair2D::Neighbors& GetNeighbors(CollisionPair2D& pair, const Collider2D& collider)
{
    return pair.colliderNeighbors[pair.GetSide(&collider)];
}

static CollisionPair2D::Neighbors& GetNeighbors(CollisionPair2D& pair, const Rigidbody2D& body)
{
    return pair.bodyNeighbors[pair.GetSide(&body)];
}

template <class Partner>
void ContactCallbackTracker2D::Link(CollisionPair2D& pair, const Partner& partner)
{
    // A partner without pairs gets a null head here. The pair goes in front and its own previous
    // stays null, so it must not have been linked to this partner before.
    CollisionPair2D*& first = m_FirstPairs[&partner];
    GetNeighbors(pair, partner).next = first;
    if (first)
        GetNeighbors(*first, partner).previous = &pair;
    first = &pair;
}

template <class Partner>
void ContactCallbackTracker2D::Unlink(CollisionPair2D& pair, const Partner& partner)
{
    // The pair's side is found by comparing pointers, so it must still name the partner at this
    // point. When its last pair goes, the partner's key goes too, and no head stays behind for an
    // address that may be reused.
    const auto [previous, next] = GetNeighbors(pair, partner);
    if (next)
        GetNeighbors(*next, partner).previous = previous;
    if (previous)
        GetNeighbors(*previous, partner).next = next;
    else if (next)
        m_FirstPairs[&partner] = next;
    else
        m_FirstPairs.erase(&partner);
}

template <class Partner>
dynamic_array<CollisionPair2D*> ContactCallbackTracker2D::GetPairsOf(const Partner& partner) const
{
    // A copy of the list, so that callers may remove or unlink pairs while they go through it.
    dynamic_array<CollisionPair2D*> pairs(kMemTempAlloc);
    const auto first = m_FirstPairs.find(&partner);
    if (first != m_FirstPairs.end())
        for (CollisionPair2D* pair = first->second; pair; pair = GetNeighbors(*pair, partner).next)
            pairs.push_back(pair);
    // The linked list has the newest pair first. Sorting by index gives the order of m_Pairs, in
    // which SendCallbacks also goes through them.
    std::sort(pairs.begin(), pairs.end(),
              [](const CollisionPair2D* a, const CollisionPair2D* b) { return a->index < b->index; });
    return pairs;
}
template dynamic_array<CollisionPair2D*> ContactCallbackTracker2D::GetPairsOf(const Collider2D&) const;
template dynamic_array<CollisionPair2D*> ContactCallbackTracker2D::GetPairsOf(const Rigidbody2D&) const;

CollisionPair2D& ContactCallbackTracker2D::AddPair(const PhysicsContact2D& contact, Collider2D& a, Collider2D& b)
{
    CollisionPair2D& pair = *m_Allocator.New<CollisionPair2D>();
    // Serves as an array index: with IDs 9 for a and 4 for b it is true, so a lands in slot 1 and
    // b in slot 0. The collider a must belong to the contact's fixture A, or the bodies would end
    // up on the wrong sides.
    const bool isSwapped = b.GetInstanceID() < a.GetInstanceID();
    pair.colliders[isSwapped] = &a;
    pair.colliders[!isSwapped] = &b;
    pair.rigidbodies[isSwapped] = contact.GetBodyA().rigidbody;
    pair.rigidbodies[!isSwapped] = contact.GetBodyB().rigidbody;
    pair.index = int32_t(m_Pairs.size());
    m_Pairs.push_back(&pair);
    m_PairsByID.insert(GetColliderPairID(a, b), &pair);
    for (const int side : {0, 1})
    {
        Link(pair, *pair.colliders[side]);
        if (pair.rigidbodies[side])
            Link(pair, *pair.rigidbodies[side]);
    }
    return pair;
}

void ContactCallbackTracker2D::RemovePair(CollisionPair2D* pair)
{
    // Contacts that are still in an entry lose their owner, so that later solver callbacks for
    // them return early and don't reach into the deleted pair.
    for (const ContactEntry2D& entry : pair->entries)
        if (entry.contact)
            entry.contact->reportOwner = nullptr;
    if (FindPair(*pair->colliders[0], *pair->colliders[1]) == pair) // otherwise, the colliders have a new pair
        m_PairsByID.erase(GetColliderPairID(*pair->colliders[0], *pair->colliders[1]));
    for (const int side : {0, 1})
    {
        Unlink(*pair, *pair->colliders[side]);
        if (pair->rigidbodies[side])
            Unlink(*pair, *pair->rigidbodies[side]);
    }
    // The last pair moves into the gap, so it gets the new index first. Of five pairs, removing
    // index 1 gives index 1 to the one that had 4. For the last pair itself this changes nothing.
    m_Pairs.back()->index = pair->index;
    m_Pairs.erase_swap_back(&m_Pairs[pair->index]);
    m_Allocator.Delete(pair);
}

// Takes the collider's pairs out of the map but leaves them in m_Pairs, where the next Compile
// tells of the exit and has them removed. If the same colliders touch again before that,
// BeginContact finds no pair and makes a new one.
void ContactCallbackTracker2D::EndPairs(const Collider2D& collider)
{
    for (CollisionPair2D* pair : GetPairsOf(collider))
    {
        if (FindPair(*pair->colliders[0], *pair->colliders[1]) != pair)
            continue;
        Assert(pair->contactCount == 0, "a collider without shapes touches nothing");
        pair->isToBeRecreated = false;
        pair->state = CollisionPair2D::kExited;
        m_PairsByID.erase(GetColliderPairID(*pair->colliders[0], *pair->colliders[1]));
    }
}

// Drops the pairs at once without compiling them, so no exit message comes from here.
void ContactCallbackTracker2D::RemovePairs(const Collider2D& collider)
{
    const dynamic_array<CollisionPair2D*> pairs = GetPairsOf(collider);
    for (size_t i = pairs.size(); i-- > 0;)
        RemovePair(pairs[i]);
}

// While a pair is flagged, BeginContact and EndContact still count contacts but leave its state
// alone. Compile settles it later by whether any contacts are left.
void ContactCallbackTracker2D::FlagForRecreation(const Collider2D& collider)
{
    for (CollisionPair2D* pair : GetPairsOf(collider))
    {
        const bool hasEnded = FindPair(*pair->colliders[0], *pair->colliders[1]) != pair;
        // A pair that has entered and exited already owes scripts both messages, and one that is
        // out of the map is bound to exit. Neither can be carried over to new contacts.
        if (hasEnded || pair->state == CollisionPair2D::kEnteredAndExited)
            continue;
        pair->isToBeRecreated = true;
        pair->recreationStep = m_Step;
        // This also takes back an exit that scripts haven't heard of. If no contact comes back,
        // Compile turns the state into kExited again.
        if (pair->state != CollisionPair2D::kEntered) // scripts have yet to hear of a new one
            pair->state = CollisionPair2D::kStaying;
    }
}

// --- From the solver ---

bool ContactCallbackTracker2D::IsToldOf(const PhysicsContact2D& contact)
{
    const PhysicsFixture2D& a = *contact.fixtureA;
    const PhysicsFixture2D& b = *contact.fixtureB;
    // Each fixture must capture the other's layer. If one of them doesn't, the contact gets no
    // pair and neither side hears of it.
    return a.contactCaptureLayers & b.layerBit && b.contactCaptureLayers & a.layerBit;
}

void ContactCallbackTracker2D::BeginContact(PhysicsContact2D& contact)
{
    Effector2D::BeginContact(contact);
    const PhysicsFixture2D& a = *contact.fixtureA;
    const PhysicsFixture2D& b = *contact.fixtureB;
    if (contact.HasFlags(PhysicsContact2D::kHeldDisabled))
        contact.flags &= ~PhysicsContact2D::kEnabled;
    if (!IsToldOf(contact))
        return;
    CollisionPair2D* pair = FindPair(*a.collider, *b.collider);
    const bool isNew = !pair;
    if (isNew)
        pair = &AddPair(contact, *a.collider, *b.collider);

    const bool isEnabled = contact.HasFlags(PhysicsContact2D::kEnabled);
    pair->isTrigger = contact.hasSensor;
    ++pair->contactCount;
    contact.reportOwner = pair;
    // Stays -1 between triggers, which have no entries. PreSolve, PostSolve and EndContact test
    // for this before they index the entries.
    contact.reportIndex = -1;
    if (!pair->isTrigger)
    {
        // Read before the push, so it is the index that the new entry is about to get.
        contact.reportIndex = int32_t(pair->entries.size());
        ContactEntry2D entry = {};
        entry.contact = &contact;
        entry.isEnabled = isEnabled;
        entry.isSwapped = a.collider != pair->colliders[0];
        pair->entries.push_back(entry);
    }
    if (pair->isToBeRecreated)
    {
        // It is enabled, or not, like the contact that it replaces.
        contact.flags &= ~(PhysicsContact2D::kEnabled | PhysicsContact2D::kHeldDisabled);
        contact.flags |= pair->isEnabled ? PhysicsContact2D::kEnabled : PhysicsContact2D::kHeldDisabled;
        return;
    }
    pair->isEnabled = isEnabled;
    // The contact came back before scripts were told that it had gone, so the exit is cancelled: a
    // known pair just stays, and a new one still has only its enter to tell.
    if (!isNew && pair->state == CollisionPair2D::kExited)
        pair->state = CollisionPair2D::kStaying;
    else if (!isNew && pair->state == CollisionPair2D::kEnteredAndExited)
        pair->state = CollisionPair2D::kEntered;
}

/// The last entry takes the place, and its contact hears of it.
void ContactCallbackTracker2D::RemoveEntry(CollisionPair2D& pair, int32_t index)
{
    if (PhysicsContact2D* last = pair.entries.back().contact)
        last->reportIndex = index;
    pair.entries.erase_swap_back(&pair.entries[index]);
}

void ContactCallbackTracker2D::EndContact(PhysicsContact2D& contact)
{
    Effector2D::EndContact(contact);
    auto* pair = static_cast<CollisionPair2D*>(contact.reportOwner);
    if (!pair)
        return;
    contact.flags = (contact.flags | PhysicsContact2D::kEnabled) & ~PhysicsContact2D::kHeldDisabled;
    --pair->contactCount;
    if (contact.reportIndex >= 0)
    {
        // Scripts that hear that it began must hear where.
        const bool isStillToTell =
            pair->state == CollisionPair2D::kEntered || pair->state == CollisionPair2D::kEnteredAndExited;
        // The entry outlives its contact, so there may be more entries than contactCount until
        // Compile has told of the enter and removes those with a null contact.
        if (isStillToTell)
            pair->entries[contact.reportIndex].contact = nullptr;
        else
            RemoveEntry(*pair, contact.reportIndex);
    }
    // Comes after the entry is dealt with, as RemoveEntry may write reportIndex of this very
    // contact when its entry is the last one.
    contact.reportOwner = nullptr;
    contact.reportIndex = -1;
    // A pair ends with its last contact. A flagged one may have none for a while without changing
    // state, since new contacts are expected.
    if (pair->contactCount > 0 || pair->isToBeRecreated)
        return;
    if (pair->state == CollisionPair2D::kStaying)
        pair->state = CollisionPair2D::kExited;
    else if (pair->state == CollisionPair2D::kEntered)
        pair->state = CollisionPair2D::kEnteredAndExited;
}

void ContactCallbackTracker2D::PreSolve(PhysicsContact2D& contact)
{
    auto* pair = static_cast<CollisionPair2D*>(contact.reportOwner);
    if (!pair)
        return;
    pair->isEnabled = contact.HasFlags(PhysicsContact2D::kEnabled);
    if (contact.reportIndex < 0)
        return;
    const PhysicsBody2D& bodyA = contact.GetBodyA();
    const PhysicsBody2D& bodyB = contact.GetBodyB();
    WorldManifold2D manifold;
    manifold.Initialize(contact.manifold, bodyA.transform, contact.manifold.radiusA, bodyB.transform,
                        contact.manifold.radiusB);

    ContactEntry2D& entry = pair->entries[contact.reportIndex];
    // The manifold's normal points from A to B, while the entry wants it from the second collider
    // to the first. If A is the first, (0, 1) becomes (0, -1); if the entry is swapped, it stays
    // (0, 1). Velocities are B minus A and change sign only when swapped.
    const float side = entry.isSwapped ? -1 : 1;
    entry.isEnabled = pair->isEnabled;
    entry.pointCount = contact.manifold.pointCount;
    entry.normal = -side * manifold.normal;
    for (int32_t i = 0; i < entry.pointCount; ++i)
    {
        const Vector2f& point = manifold.points[i];
        entry.points[i] = point;
        entry.separations[i] = manifold.separations[i];
        entry.relativeVelocities[i] = side * (bodyB.GetVelocityAt(point) - bodyA.GetVelocityAt(point));
    }
    // Done here as well as in PostSolve, so that an entry whose contact gets no impulses in this
    // step shows zeros and not those of an earlier one.
    StartStep(entry);
}

/// Impulses of the last step don't count any more.
void ContactCallbackTracker2D::StartStep(ContactEntry2D& entry) const
{
    // The first call in a step stores the new step and goes on to clear. Further calls in the same
    // step find it stored and return, which lets PostSolve add up.
    if (std::exchange(entry.impulseStep, m_Step) == m_Step)
        return;
    std::fill_n(entry.normalImpulses, 2, 0.0F);
    std::fill_n(entry.tangentImpulses, 2, 0.0F);
}

void ContactCallbackTracker2D::PostSolve(PhysicsContact2D& contact, const ContactImpulse2D& impulse)
{
    auto* pair = static_cast<CollisionPair2D*>(contact.reportOwner);
    if (!pair || contact.reportIndex < 0)
        return;
    ContactEntry2D& entry = pair->entries[contact.reportIndex];
    StartStep(entry); // a contact that was woken within this step is solved before anything is told of it
    for (int32_t i = 0; i < impulse.pointCount; ++i)
    {
        // Adds rather than assigns because a contact may be solved more than once in a step:
        // impulses of 3 and then 2 are reported as 5.
        entry.normalImpulses[i] += impulse.normalImpulses[i];
        entry.tangentImpulses[i] += impulse.tangentImpulses[i];
    }
}

// --- To scripts ---

static bool IsAnyoneAwake(const CollisionPair2D& pair)
{
    // The ground has no body and counts as asleep. A pair in which no body is awake remains in
    // kStaying but sends no stay messages.
    return std::any_of(pair.rigidbodies, pair.rigidbodies + 2,
                       [](const Rigidbody2D* body) { return body && !body->IsSleeping(); });
}

/// The component that hears of it for the body; null when it is on the collider's own game object.
static Component* GetBodyReceiver(const CollisionPair2D& pair, int side)
{
    Rigidbody2D* body = pair.rigidbodies[side];
    // Without this comparison, an object that has both the collider and the body would get each
    // message twice.
    return body && body->GetGameObjectPtr() != pair.colliders[side]->GetGameObjectPtr() ? body : nullptr;
}

static bool IsToHear(const CollisionPair2D& pair, int side)
{
    // Shifts the other object's layer down to bit 0. With a mask of 40, layer 5 gives 1 and is
    // heard, while layer 4 gives 2, whose lowest bit is 0. The sides may differ, so one can hear
    // what the other doesn't.
    return pair.colliders[side]->GetCallbackLayers() >> pair.colliders[1 - side]->GetGameObject().GetLayer() & 1;
}

// Asked before a message is made, since that copies the whole pair with its entries.
static bool DoesAnyoneListen(const CollisionPair2D& pair, const MessageIdentifier& message)
{
    for (const int side : {0, 1})
    {
        if (!IsToHear(pair, side))
            continue;
        const Component* body = GetBodyReceiver(pair, side);
        if (pair.colliders[side]->GetGameObject().WillHandleMessage(message) ||
            (body && body->GetGameObject().WillHandleMessage(message)))
            return true;
    }
    return false;
}

void ContactCallbackTracker2D::AddMessage(const CollisionPair2D& pair, CollisionPair2D::State state, Messages& messages)
{
    const MessageIdentifier& identifier = GetCollisionMessage2D(state, pair.isTrigger);
    if (!DoesAnyoneListen(pair, identifier))
        return;
    Message& message = (pair.isTrigger ? messages.triggers : messages.collisions).emplace_back();
    message.identifier = &identifier;
    // A copy, because the pair may change or be deleted before scripts get the message.
    message.pair = pair;
    if (state == CollisionPair2D::kExited)
        message.pair.entries.clear();
}

/// Notes what the pair has to tell, and moves it on to its next state.
void ContactCallbackTracker2D::Compile(CollisionPair2D& pair, bool tellsOfLostShapes, Messages& messages) const
{
    const bool hasLostShapes = pair.colliders[0]->GetShapes().empty() || pair.colliders[1]->GetShapes().empty();
    // Where a joint broke, scripts may have changed a shape since the step: only the next one finds what it touches.
    const bool isUndecided = pair.isToBeRecreated && pair.recreationStep == m_Step && !hasLostShapes;
    // Either a step has passed since the flag was set, or a collider has no shapes left to touch
    // with. What counts now is contactCount: above zero the state stands, at zero the pair has
    // exited.
    if (pair.isToBeRecreated && !isUndecided)
    {
        pair.isToBeRecreated = false;
        if (pair.contactCount == 0)
            pair.state =
                pair.state == CollisionPair2D::kEntered ? CollisionPair2D::kEnteredAndExited : CollisionPair2D::kExited;
    }
    switch (pair.state)
    {
    case CollisionPair2D::kEntered:
        AddMessage(pair, CollisionPair2D::kEntered, messages);
        pair.state = CollisionPair2D::kStaying;
        break;
    case CollisionPair2D::kStaying:
        // An undecided pair skips its stay, as it may turn out to have ended once the next step
        // has run.
        if (!isUndecided && IsAnyoneAwake(pair))
            AddMessage(pair, CollisionPair2D::kStaying, messages);
        break;
    case CollisionPair2D::kEnteredAndExited:
        AddMessage(pair, CollisionPair2D::kEntered, messages);
        AddMessage(pair, CollisionPair2D::kExited, messages);
        // Only noted here. Compile may run in jobs, and removing a pair would change the list, the
        // map and the neighbours that the others rely on.
        messages.ended.push_back(&pair);
        return;
    case CollisionPair2D::kExited:
        // An exit caused by lost shapes is told only if the caller wants that, but the pair ends
        // in any case.
        if (tellsOfLostShapes || !hasLostShapes)
            AddMessage(pair, CollisionPair2D::kExited, messages);
        messages.ended.push_back(&pair);
        return;
    }
    // Drops the entries that were kept for the enter message. Going backwards, the entry that
    // fills a gap has been looked at already. With live, ended, live and a count of 2, the middle
    // one goes and the loop stops as the sizes match.
    for (int32_t i = int32_t(pair.entries.size()); i-- > 0 && int32_t(pair.entries.size()) != pair.contactCount;)
        if (!pair.entries[i].contact)
            RemoveEntry(pair, i);
}

/// Parts follow one another as the pairs do, so that the order doesn't depend on how many there are.
void ContactCallbackTracker2D::CompileAll(dynamic_array<Messages>& parts, bool tellsOfLostShapes)
{
    constexpr size_t kSmallestPart = 100;
    const Physics2DSettings* settings = GetPhysics2DSettings();
    const bool useJobs = settings && settings->GetJobOptions().useMultithreading;
    parts.resize(useJobs ? DivideUp(m_Pairs.size(), kSmallestPart) : 1);
    const auto compile = [&](size_t first, size_t end)
    {
        for (size_t part = first; part < end; ++part)
        {
            const size_t from = useJobs ? part * kSmallestPart : 0;
            // The last part may be short: of 250 pairs, part 2 covers 200 to 249. Each part writes
            // only to its own Messages, so jobs need no lock for them.
            const size_t to = useJobs ? std::min(from + kSmallestPart, m_Pairs.size()) : m_Pairs.size();
            for (size_t i = from; i < to; ++i)
                Compile(*m_Pairs[i], tellsOfLostShapes, parts[part]);
        }
    };
    if (useJobs)
        ForEachJobBlock(parts.size(), 1, compile);
    else
        compile(0, 1);
}

static bool IsToldOfLostShapes()
{
    const Physics2DSettings* settings = GetPhysics2DSettings();
    return !settings || settings->GetCallbacksOnDisable();
}

void ContactCallbackTracker2D::SendCallbacks()
{
    if (m_Pairs.empty())
        return;
    dynamic_array<Messages> parts(kMemTempAlloc);
    CompileAll(parts, IsToldOfLostShapes());
    SendAll(parts);
}

template <class Partner>
void ContactCallbackTracker2D::SendCallbacksOf(const Partner& partner)
{
    if (m_Pairs.empty())
        return;
    const bool tellsOfLostShapes = IsToldOfLostShapes();
    dynamic_array<Messages> parts(1, kMemTempAlloc);
    // These pairs take the same step as in SendCallbacks, so one that stays and has a body awake
    // is told so here, too.
    for (CollisionPair2D* pair : GetPairsOf(partner))
        Compile(*pair, tellsOfLostShapes, parts[0]);
    SendAll(parts);
}

void ContactCallbackTracker2D::SendCallbacks(const Collider2D& collider)
{
    SendCallbacksOf(collider);
}

void ContactCallbackTracker2D::ForgetBody(const Rigidbody2D& body)
{
    // Comes first, while the pairs still name the body, so that it can be among the receivers. The
    // pairs are looked up again afterwards because those that ended have been deleted.
    SendCallbacksOf(body);
    for (CollisionPair2D* pair : GetPairsOf(body))
    {
        // Has to precede the assignment of null, since the side is found by comparing with the
        // body.
        Unlink(*pair, body);
        pair->rigidbodies[pair->GetSide(&body)] = nullptr;
    }
}

/// Forgets the pairs that have ended, too.
void ContactCallbackTracker2D::SendAll(dynamic_array<Messages>& parts)
{
    // All triggers go before all collisions, across the parts. Emptying one part after the other
    // would mix them in a way that depends on where the parts are divided.
    for (Messages& part : parts)
        for (Message& message : part.triggers)
            m_Outbox.push_back(std::move(message));
    for (Messages& part : parts)
        for (Message& message : part.collisions)
            m_Outbox.push_back(std::move(message));
    // The queued messages hold copies, so the pairs can go before scripts run, and a call from a
    // script doesn't come across them again.
    for (const Messages& part : parts)
        for (CollisionPair2D* pair : part.ended)
            RemovePair(pair);
    // When a script causes this call from within a message, the new messages just join the queue,
    // and the loop that is already running in SendOutbox gets to them.
    if (!m_IsSending)
        SendOutbox();
}

void ContactCallbackTracker2D::SendOutbox()
{
    if (GetExecutionRestrictions() & kNoMessages)
        m_Outbox.clear(); // later, those that touched may be gone
    if (m_Outbox.empty())
        return;
    m_IsSending = true;
    const DestructionBan ban;
    for (size_t i = 0; i < m_Outbox.size(); ++i) // grows while scripts disable what touches
    {
        // Moved out of the array first, because scripts may add messages during Send, and growing
        // would invalidate a reference into it.
        const Message message = std::move(m_Outbox[i]);
        Send(message);
    }
    m_Outbox.clear();
    m_IsSending = false;
}

// Messages are held back while this object lives, not dropped: SendAll goes on queueing them. The
// earlier value is kept so that these objects can be nested, or used during a message.
ContactCallbackTracker2D::Silence::Silence(ContactCallbackTracker2D& tracker)
    : m_Tracker(tracker), m_WasSending(std::exchange(tracker.m_IsSending, true))
{
}

ContactCallbackTracker2D::Silence::~Silence()
{
    m_Tracker.m_IsSending = m_WasSending;
    // Only the outermost one sends what has piled up. Within a running SendOutbox, that loop does
    // it.
    if (!m_WasSending)
        m_Tracker.SendOutbox();
}

void ContactCallbackTracker2D::Send(const Message& message)
{
    // A copy of its own, as receiver changes per side and scripts are given a pointer to it. That
    // pointer is good only until Send returns.
    CollisionPair2D pair = message.pair;
    for (const int side : {0, 1})
    {
        if (!IsToHear(pair, side))
            continue;
        pair.receiver = side;
        const MessageArgument argument = pair.isTrigger ? MessageArgument(pair.colliders[1 - side])
                                                        : MessageArgument(GetValueType(kCollision2DType), &pair);
        // Settled before the collider's scripts run, so that what they do doesn't change whether
        // the body hears the message too.
        Component* const body = GetBodyReceiver(pair, side);
        pair.colliders[side]->SendMessage(*message.identifier, argument);
        if (body)
            body->SendMessage(*message.identifier, argument);
    }
}
