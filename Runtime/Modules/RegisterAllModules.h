#pragma once

/// Calls the registration function of every module that is built into the player, in their fixed order.
void RegisterAllModules();
