#pragma once

#include "Modules/Physics/PhysX.h"

class PhysicsSceneRecord;

/// Hears from PhysX about a scene. Contacts are fetched instead: see ContactBuffers.
class PhysicsSceneCallbacks final : public PxSimulationEventCallback,
                                    public PxContactModifyCallback,
                                    public PxCCDContactModifyCallback
{
public:
    explicit PhysicsSceneCallbacks(PhysicsSceneRecord& scene) : m_Scene(scene) {}

    // Called on the main thread, at the end of a step.
    void onConstraintBreak(PxConstraintInfo* constraints, uint32_t count) override;
    void onTrigger(PxTriggerPair* pairs, uint32_t count) override;
    void onWake(PxActor**, uint32_t) override {}
    void onSleep(PxActor**, uint32_t) override {}
    void onContact(const PxContactPairHeader&, const PxContactPair*, uint32_t) override {}
    void onAdvance(const PxRigidBody* const*, const PxTransform*, uint32_t) override {}

    // Called on the threads of jobs, during a step: scripts may change the contacts of these pairs.
    void onContactModify(PxContactModifyPair* pairs, uint32_t count) override;
    void onCCDContactModify(PxContactModifyPair* pairs, uint32_t count) override;

private:
    void ModifyContacts(PxContactModifyPair* pairs, uint32_t count, bool isCCD);

    PhysicsSceneRecord& m_Scene;
};

/// Calls scripts about all that happened in the last step.
void ReportToScripts(PhysicsSceneRecord& scene);
