#pragma once

#include "Modules/Physics2D/Contacts/CollisionPair2D.h"
#include "Runtime/BaseClasses/MessageIdentifier.h"

/// The message that scripts hear when a pair of colliders is in this state.
const MessageIdentifier& GetCollisionMessage2D(CollisionPair2D::State state, bool isTrigger);
