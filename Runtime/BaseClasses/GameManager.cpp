/*
 * Registers the abstract manager classes and, when a manager is cleaned up, empties whichever
 * slots still point to it, leaving a successor's slot alone.
 */
#include "Runtime/BaseClasses/GameManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"

REGISTER_ABSTRACT_CLASS(GameManager, "Core")
REGISTER_ABSTRACT_CLASS(GlobalGameManager, "Core")
REGISTER_ABSTRACT_CLASS(LevelGameManager, "Core")

void GameManager::MainThreadCleanup()
{
    for (int32_t slot = 0; slot < kManagerCount; ++slot)
        if (GetManagerFromContext(ManagerSlot(slot)) == this)
            SetManagerPtrInContext(ManagerSlot(slot), nullptr);
}
