#pragma once

// These bind what scripts can call of the module.

void BindTilemapCalls();
