#pragma once

#include "Modules/Physics2D/Contacts/CollisionPair2D.h"
#include "Runtime/BaseClasses/MessageIdentifier.h"

/// The message that scripts hear of two colliders in this state.
const MessageIdentifier& GetCollisionMessage2D(CollisionPair2D::State state, bool isTrigger);
