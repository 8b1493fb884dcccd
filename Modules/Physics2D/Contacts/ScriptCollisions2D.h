#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"

class CollisionPair2D;

/// Makes the Collision2D objects that scripts get with messages. If the project agrees, they get the same one each
/// time, with the same array, which leaves the collector nothing to do. A message that steps another scene keeps its
/// own. Main thread only.
class ScriptCollisions2D
{
public:
    ~ScriptCollisions2D() { Release(); }

    /// Converts the pair as its receiver sees it. `isInMessage`: a message about another one is still being heard.
    ScriptingObjectPtr Convert(const CollisionPair2D& pair, bool isInMessage);
    /// Lets go of the object and the array that are used again and again.
    void Release();

private:
    ScriptingGCHandle m_Collision;
    ScriptingGCHandle m_Contacts;
};
