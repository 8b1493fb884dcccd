#include "Modules/Physics2D/Solver/ContactManager2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Runtime/Core/Assert.h"

ContactManager2D::ContactManager2D(BlockAllocator2D& allocator)
    : normalContacts(kMemPhysics2D), continuousContacts(kMemPhysics2D), m_Allocator(allocator)
{
    normalContacts.reserve(1024);
    continuousContacts.reserve(1024);
}

bool ContactManager2D::ShouldCollide(const PhysicsFixture2D& fixtureA, const PhysicsFixture2D& fixtureB) const
{
    if (filter)
        return filter->ShouldCollide(fixtureA, fixtureB);
    if (fixtureA.groupIndex != 0 && fixtureA.groupIndex == fixtureB.groupIndex)
        return fixtureA.groupIndex > 0;
    return (fixtureA.categoryBits & fixtureB.maskBits) && (fixtureA.maskBits & fixtureB.categoryBits);
}

void ContactManager2D::FindNewContacts()
{
    const auto get = [](void* record) -> const FixtureProxy2D& { return *static_cast<FixtureProxy2D*>(record); };
    broadPhase.UpdatePairs([&](void* a, void* b) { return IsNewPair(get(a), get(b)); },
                           [&](void* a, void* b) { AddPair(get(a), get(b)); });
}

static bool HasContact(const FixtureProxy2D& proxyA, const FixtureProxy2D& proxyB)
{
    // It stands in the lists of both bodies, and the ground's may be endless: so the shorter list ends the search.
    const auto isBetween = [&](const PhysicsContact2D& c)
    {
        return (c.fixtureA == proxyA.fixture && c.fixtureB == proxyB.fixture && c.childIndexA == proxyA.childIndex &&
                c.childIndexB == proxyB.childIndex) ||
               (c.fixtureA == proxyB.fixture && c.fixtureB == proxyA.fixture && c.childIndexA == proxyB.childIndex &&
                c.childIndexB == proxyA.childIndex);
    };
    const ContactEdge2D* edgeA = proxyA.fixture->body->contacts;
    const ContactEdge2D* edgeB = proxyB.fixture->body->contacts;
    for (; edgeA && edgeB; edgeA = edgeA->next, edgeB = edgeB->next)
        if (isBetween(*edgeA->contact) || isBetween(*edgeB->contact))
            return true;
    return false;
}

bool ContactManager2D::IsNewPair(const FixtureProxy2D& proxyA, const FixtureProxy2D& proxyB) const
{
    const PhysicsBody2D& bodyA = *proxyA.fixture->body;
    const PhysicsBody2D& bodyB = *proxyB.fixture->body;
    return &bodyA != &bodyB && !HasContact(proxyA, proxyB) && bodyB.ShouldCollide(bodyA) &&
           ShouldCollide(*proxyA.fixture, *proxyB.fixture);
}

void ContactManager2D::AddPair(const FixtureProxy2D& proxyA, const FixtureProxy2D& proxyB)
{
    PhysicsContact2D* const contact =
        PhysicsContact2D::Create(*proxyA.fixture, proxyA.childIndex, *proxyB.fixture, proxyB.childIndex, m_Allocator);
    if (!contact)
        return;
    contact->proxyIdA = contact->fixtureA->proxies[contact->childIndexA].proxyId;
    contact->proxyIdB = contact->fixtureB->proxies[contact->childIndexB].proxyId;
    AddContact(*contact);
}

static void Link(ContactEdge2D& edge, PhysicsBody2D& body)
{
    edge.next = body.contacts;
    if (body.contacts)
        body.contacts->previous = &edge;
    body.contacts = &edge;
}

static void Unlink(ContactEdge2D& edge, PhysicsBody2D& body)
{
    (edge.previous ? edge.previous->next : body.contacts) = edge.next;
    if (edge.next)
        edge.next->previous = edge.previous;
}

/// A sensor on a moving body notices things without disturbing them.
static bool DoesNewContactWake(const PhysicsFixture2D& a, const PhysicsFixture2D& b)
{
    if (!a.isSensor)
        return !b.isSensor || b.body->IsStatic();
    return a.body->IsStatic() || (b.isSensor && b.body->IsStatic());
}

dynamic_array<PhysicsContact2D*>& ContactManager2D::GetList(const PhysicsContact2D& contact)
{
    return contact.flags & PhysicsContact2D::kContinuous ? continuousContacts : normalContacts;
}

void ContactManager2D::AddToList(PhysicsContact2D& contact)
{
    const bool hasBullet = (contact.GetBodyA().flags | contact.GetBodyB().flags) & PhysicsBody2D::kBullet;
    if (hasBullet && !contact.hasSensor)
        contact.flags |= PhysicsContact2D::kContinuous;
    auto& list = GetList(contact);
    contact.managerIndex = int32_t(list.size());
    list.push_back(&contact);
}

void ContactManager2D::RemoveFromList(PhysicsContact2D& contact)
{
    auto& list = GetList(contact);
    Assert(list[contact.managerIndex] == &contact, "what a manager keeps knows its own place there");
    list.back()->managerIndex = contact.managerIndex;
    list.erase_swap_back(&list[contact.managerIndex]);
    contact.flags &= ~PhysicsContact2D::kContinuous;
}

void ContactManager2D::UpdateLists(const PhysicsBody2D& body)
{
    for (const ContactEdge2D* edge = body.contacts; edge; edge = edge->next)
    {
        RemoveFromList(*edge->contact);
        AddToList(*edge->contact);
    }
}

void ContactManager2D::AddContact(PhysicsContact2D& contact)
{
    PhysicsBody2D& bodyA = contact.GetBodyA();
    PhysicsBody2D& bodyB = contact.GetBodyB();
    AddToList(contact);
    sensorContactCount += contact.hasSensor;
    contact.next = contacts;
    if (contacts)
        contacts->previous = &contact;
    contacts = &contact;
    Link(contact.nodeA, bodyA);
    Link(contact.nodeB, bodyB);

    if (!DoesNewContactWake(*contact.fixtureA, *contact.fixtureB))
        return;
    bodyA.WakeForOthers();
    bodyB.WakeForOthers();
}

bool ContactManager2D::IsStillAllowed(const PhysicsContact2D& contact) const
{
    return contact.GetBodyB().ShouldCollide(contact.GetBodyA()) && ShouldCollide(*contact.fixtureA, *contact.fixtureB);
}

/// Finds how the fixtures touch now, if either may have moved. Returns what there is to tell.
uint32_t ContactManager2D::Update(PhysicsContact2D& contact) const
{
    if (contact.flags & PhysicsContact2D::kFilter)
    {
        if (!IsStillAllowed(contact))
            return PhysicsContact2D::kTellDestroy;
        contact.flags &= ~PhysicsContact2D::kFilter;
    }
    if (!contact.IsAnyBodyMoving())
        return 0;
    const bool isNear = broadPhase.GetFatAABB(contact.proxyIdA).Overlaps(broadPhase.GetFatAABB(contact.proxyIdB));
    return isNear ? contact.UpdateManifold() : PhysicsContact2D::kTellDestroy;
}

void ContactManager2D::Collide()
{
    const dynamic_array<PhysicsContact2D*>* const lists[] = {&normalContacts, &continuousContacts};
    for (int i = 0; i < 2; ++i)
        m_Changes[i].Find(lists[i]->size(), g_SolverSettings2D.jobOptions.m_CollideContactsPerJob,
                          [&](size_t first, size_t end, dynamic_array<Change>& found)
                          {
                              for (size_t j = first; j < end; ++j)
                              {
                                  PhysicsContact2D* const contact = (*lists[i])[j];
                                  if (const uint32_t changes = Update(*contact))
                                      found.push_back({contact, changes});
                              }
                          });
    // Both are done: what is told wakes bodies, and what sleeps now is not looked at before the next step.
    for (BlockFindings2D<Change>& found : m_Changes)
        found.ForEach(
            [&](const Change& change)
            {
                if (change.changes & PhysicsContact2D::kTellDestroy)
                    Destroy(change.contact);
                else
                    change.contact->Tell(change.changes, listener);
            });
}

void ContactManager2D::Destroy(PhysicsContact2D* contact)
{
    if (listener && contact->HasFlags(PhysicsContact2D::kTouching))
        listener->EndContact(*contact);

    sensorContactCount -= contact->hasSensor;
    (contact->previous ? contact->previous->next : contacts) = contact->next;
    if (contact->next)
        contact->next->previous = contact->previous;
    RemoveFromList(*contact);
    Unlink(contact->nodeA, contact->GetBodyA());
    Unlink(contact->nodeB, contact->GetBodyB());
    PhysicsContact2D::Destroy(contact, m_Allocator);
}

void ContactManager2D::DestroyAll()
{
    broadPhase.ClearMoveBuffer();
    while (contacts)
        Destroy(contacts);
}

template <class Predicate>
void ContactManager2D::DestroyContactsIf(PhysicsBody2D& body, const Predicate& predicate)
{
    for (ContactEdge2D* edge = body.contacts; edge;)
    {
        PhysicsContact2D* const contact = edge->contact;
        edge = edge->next;
        if (predicate(*contact))
            Destroy(contact);
    }
}

void ContactManager2D::DestroyBodyContacts(PhysicsBody2D& body)
{
    DestroyContactsIf(body, [](const PhysicsContact2D&) { return true; });
}

void ContactManager2D::DestroyFixtureContacts(PhysicsFixture2D& fixture)
{
    DestroyContactsIf(*fixture.body, [&](const PhysicsContact2D& contact)
                      { return contact.fixtureA == &fixture || contact.fixtureB == &fixture; });
}

void ContactManager2D::RefilterFixture(PhysicsFixture2D& fixture)
{
    for (const ContactEdge2D* edge = fixture.body->contacts; edge; edge = edge->next)
        if (edge->contact->fixtureA == &fixture || edge->contact->fixtureB == &fixture)
            edge->contact->flags |= PhysicsContact2D::kFilter;
    TouchProxies(fixture);
}

void ContactManager2D::RefilterContactsBetween(const PhysicsBody2D& bodyA, const PhysicsBody2D& bodyB)
{
    for (const ContactEdge2D* edge = bodyB.contacts; edge; edge = edge->next)
        if (edge->other == &bodyA)
            edge->contact->flags |= PhysicsContact2D::kFilter;
}

void ContactManager2D::TouchProxies(const PhysicsFixture2D& fixture)
{
    for (int32_t i = 0; i < fixture.proxyCount; ++i)
        broadPhase.TouchProxy(fixture.proxies[i].proxyId);
}
