/*
 * Picks one of six fixed message identifiers by the state asked for and by whether the contact is
 * a trigger.
 */
#include "Modules/Physics2D/Contacts/CollisionMessages2D.h"

static constexpr uint32_t kCollisionOptions = kMessageToScripts | kMessageInImplementedMask;
static MessageIdentifier s_OnCollisionEnter2D("OnCollisionEnter2D", kCollisionOptions, "Collision2D");
static MessageIdentifier s_OnCollisionStay2D("OnCollisionStay2D", kCollisionOptions, "Collision2D");
static MessageIdentifier s_OnCollisionExit2D("OnCollisionExit2D", kCollisionOptions, "Collision2D");
static MessageIdentifier s_OnTriggerEnter2D("OnTriggerEnter2D", kMessageToScripts, "Collider2D");
static MessageIdentifier s_OnTriggerStay2D("OnTriggerStay2D", kMessageToScripts, "Collider2D");
static MessageIdentifier s_OnTriggerExit2D("OnTriggerExit2D", kMessageToScripts, "Collider2D");

const MessageIdentifier& GetCollisionMessage2D(CollisionPair2D::State state, bool isTrigger)
{
    switch (state)
    {
    case CollisionPair2D::kStaying:
        return isTrigger ? s_OnTriggerStay2D : s_OnCollisionStay2D;
    case CollisionPair2D::kExited:
        return isTrigger ? s_OnTriggerExit2D : s_OnCollisionExit2D;
    // Besides kEntered, kEnteredAndExited ends up here and yields the enter message, so for a pair
    // that did both, the exit message has to be asked for separately with kExited.
    default:
        return isTrigger ? s_OnTriggerEnter2D : s_OnCollisionEnter2D;
    }
}
