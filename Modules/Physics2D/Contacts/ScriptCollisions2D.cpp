#include "Modules/Physics2D/Contacts/ScriptCollisions2D.h"

#include "Modules/Physics2D/Contacts/ContactPoint2D.h"
#include "Modules/Physics2D/Physics2DScriptingClasses.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Runtime/Mono/Scripting.h"

#include <algorithm>

namespace
{
/// The fields of the script class.
struct Collision2DData
{
    CollisionIDs2D ids;
    Vector2f relativeVelocity;
    int32_t isEnabled;
    int32_t contactCount;
    ScriptingArrayPtr contacts; // may be longer
};

ScriptingArrayPtr NewContacts(size_t count)
{
    return scripting_array_new(GetPhysics2DScriptingClasses().contactPoint2D, count);
}

ScriptingObjectPtr NewCollision()
{
    return scripting_object_new(GetPhysics2DScriptingClasses().collision2D);
}
} // namespace

void ScriptCollisions2D::Release()
{
    m_Collision.ReleaseAndClear();
    m_Contacts.ReleaseAndClear();
}

ScriptingObjectPtr ScriptCollisions2D::Convert(const CollisionPair2D& pair, bool isInMessage)
{
    dynamic_array<ContactPoint2D> points(kMemTempAlloc);
    for (const ContactEntry2D& entry : pair.entries)
        AppendContactPoints(pair, entry, pair.receiver, points);

    const Physics2DSettings* settings = GetPhysics2DSettings();
    const bool isReused = settings && settings->GetReuseCollisionCallbacks() && !isInMessage;
    ScriptingArrayPtr contacts = nullptr;
    if (isReused)
    {
        constexpr size_t kShortestReused = 128;
        contacts = reinterpret_cast<ScriptingArrayPtr>(m_Contacts.Resolve());
        if (!contacts || GetScriptingArrayLength(contacts) < points.size())
        {
            contacts = NewContacts(contacts ? points.size() : std::max(points.size(), kShortestReused));
            m_Contacts.ReleaseAndClear();
            m_Contacts.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(contacts));
        }
        if (!m_Collision.HasTarget())
            m_Collision.AcquireStrong(NewCollision());
    }
    else
    {
        contacts = NewContacts(points.size());
    }
    std::copy(points.begin(), points.end(), GetScriptingArrayElements<ContactPoint2D>(contacts));

    const ScriptingObjectPtr collision = isReused ? m_Collision.Resolve() : NewCollision();
    auto& data = GetScriptingObjectData<Collision2DData>(collision);
    data.ids = CollisionIDs2D(pair, pair.receiver);
    data.relativeVelocity = points.empty() ? Vector2f::kZero : points[0].relativeVelocity;
    data.isEnabled = pair.isEnabled;
    data.contactCount = int32_t(points.size());
    StoreScriptingReference(&data.contacts, contacts);
    return collision;
}
