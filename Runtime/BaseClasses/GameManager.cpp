#include "Runtime/BaseClasses/GameManager.h"

#include "Runtime/BaseClasses/ManagerContext.h"

void GameManager::MainThreadCleanup()
{
    for (int32_t slot = 0; slot < kManagerCount; ++slot)
        if (GetManagerFromContext(ManagerSlot(slot)) == this)
            SetManagerPtrInContext(ManagerSlot(slot), nullptr);
}
