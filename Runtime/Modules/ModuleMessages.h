/*
 * Defines the shared message identifiers of physics, terrains, particle systems and animators.
 * Each one joins a name, a set of flag bits and, where the message carries something, the type of
 * its argument as a string. They are `inline` variables, so a sender and a receiver in different
 * source files refer to the same object.
 */
#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"

// Messages of modules that others answer as well. Everyone else declares messages beside the code that sends them.

// Physics
inline MessageIdentifier kOnTriggerEnter("OnTriggerEnter", kMessageToScripts, "Collider");
inline MessageIdentifier kOnTriggerExit("OnTriggerExit", kMessageToScripts, "Collider");
// Unlike Enter and Exit of triggers, this message and the three collision messages also carry
// kMessageInImplementedMask, so flags cannot be copied blindly from a neighbour.
inline MessageIdentifier kOnTriggerStay("OnTriggerStay", kMessageToScripts | kMessageInImplementedMask, "Collider");
inline MessageIdentifier kOnCollisionEnter("OnCollisionEnter", kMessageToScripts | kMessageInImplementedMask,
                                           "Collision");
inline MessageIdentifier kOnCollisionExit("OnCollisionExit", kMessageToScripts | kMessageInImplementedMask,
                                          "Collision");
inline MessageIdentifier kOnCollisionStay("OnCollisionStay", kMessageToScripts | kMessageInImplementedMask,
                                          "Collision");
inline MessageIdentifier kOnJointBreak("OnJointBreak", kMessageToScripts, "float");
// The two messages about added bodies have no flags and thus lack the kMessageToScripts of the
// other physics messages.
inline MessageIdentifier kRigidbodyAdded("RigidbodyAdded", 0, "Rigidbody");
inline MessageIdentifier kRigidbody2DAdded("Rigidbody2DAdded", 0, "Rigidbody2D");

// Terrains
inline MessageIdentifier kOnTerrainChanged("OnTerrainChanged", kMessageToScripts, "int", "TerrainChangedFlags");

// Particle systems
inline MessageIdentifier kOnParticleCollision("OnParticleCollision", kMessageToScripts, "GameObject");
inline MessageIdentifier kOnParticleTrigger("OnParticleTrigger", kMessageToScripts);
inline MessageIdentifier kOnParticleSystemStopped("OnParticleSystemStopped", kMessageToScripts);
inline MessageIdentifier kOnParticleUpdateJobScheduled("OnParticleUpdateJobScheduled", kMessageToScripts);

// Animators
inline MessageIdentifier kOnAnimatorMove("OnAnimatorMove", kMessageToScripts | kMessageSkipsDisabledBehaviours |
                                                               kMessageInImplementedMask);
// Has no flags and carries RootMotionData, while kOnAnimatorMove goes to scripts without an
// argument.
inline MessageIdentifier kOnAnimatorMoveBuiltin("OnAnimatorMoveBuiltin", 0, "RootMotionData");
inline MessageIdentifier kOnAnimatorIK("OnAnimatorIK",
                                       kMessageToScripts | kMessageSkipsDisabledBehaviours | kMessageInImplementedMask,
                                       "int");
