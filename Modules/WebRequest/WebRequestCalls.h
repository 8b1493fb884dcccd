#pragma once

// These bind what scripts can call. There is one for each kind of class.

void BindWebRequests();
void BindDownloadHandlers();
void BindUploadHandlers();
void BindCertificateHandlers();
