// Calls to the members of IKalvexor by name and by number, for hosts without its declaration.
#pragma once

#include "api/include/kalvexor.h"

// The first name is a member's, the others those of parameters. Letters may have any case.
KALVEXAPILib::HRESULT FindNames(char16_t** names, KALVEXAPILib::UINT count, KALVEXAPILib::DISPID* ids);

// Arguments are converted between numbers of all kinds; a number isn't text, nor text a number.
KALVEXAPILib::HRESULT InvokeMember(KALVEXAPILib::IKalvexor& object, KALVEXAPILib::DISPID id,
                                   KALVEXAPILib::WORD flags, const KALVEXAPILib::DISPPARAMS& parameters,
                                   KALVEXAPILib::VARIANT* result, KALVEXAPILib::UINT* wrongArgument);
