/* Shared variables as projects configure and deploy them. A variable is a handle with references: whoever makes one
 * holds the first. Results are error codes: 0x8ABC701C for a handle that isn't in use, 0x8ABC700A for a setting that
 * there is not.
 *
 *     LStrHandle type = NULL;
 *     if (!zd_variable_GetVarTypeName(refnum, &type)) printf("%.*s\n", (*type)->cnt, (*type)->str);
 */
#ifndef QXRT_VARIABLES_H
#define QXRT_VARIABLES_H

#include "qxrt/Paths.h"
#include "qxrt/Variant.h"

QX_EXPORT MgErr zd_variable_VarHandleAddRef(uint32_t variable);
QX_EXPORT MgErr zd_variable_VarHandleRelease(uint32_t variable, uint8_t* last); /* last may be null */
QX_EXPORT MgErr zd_variable_Delete(uint32_t variable);                          /* with all of its references */
QX_EXPORT MgErr zd_variable_SetName(uint32_t variable, LStrHandle name);
/* Texts get a handle when they have none. */
QX_EXPORT MgErr zd_variable_GetVarTypeName(uint32_t variable, LStrHandle* name);
QX_EXPORT MgErr zd_variable_GetAttribute(uint32_t variable, const char* key, LStrHandle* text); /* "Logging:LogData" */
QX_EXPORT MgErr zd_variable_ValidateAttributes(uint32_t variable);
QX_EXPORT MgErr zd_variable_GetVariableQX(uint32_t variable,
                                          QxVariant** value); /* of its type; the one it begins with */
QX_EXPORT MgErr zd_variable_IsValidCombo(uint32_t variable, const TDImpPtr* type, uint8_t* valid);
QX_EXPORT MgErr zd_variable_SingleVariable(uint32_t variable, uint8_t* single);
/* For types that watch their variables, which none does. */
QX_EXPORT void zd_variable_OnVariableChange(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT void zd_variable_OnFeaturePackChanging(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT void zd_variable_OnFeaturePackChanged(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT MgErr zd_variable_BuildAssemblyResource(uint32_t variable);    /* no type supports it: 53 */
QX_EXPORT MgErr zd_variable_GetFeaturePackVI(LStrHandle pack, Path* vi); /* that edits the settings of a feature pack */

/* 0: not deployed, 1: by the engine of the network, 2: by that of I/O scans. */
QX_EXPORT MgErr zd_variable_GetDeployType(uint32_t variable, uint32_t* type);
/* Below a path such as \\host\process. providerKey: who finds the items of projects that variables are bound to. */
QX_EXPORT MgErr zd_variable_DeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                           const char* providerKey);
/* formerNames: those by which they were deployed; null or empty for one that has its name still. */
QX_EXPORT MgErr zd_variable_UnDeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                             const char* const* formerNames);
/* Gives the caller's item the URL of an item of a project; an empty text when there is none. Null takes it away. */
typedef MgErr (*VariableProviderProc)(const char* projectPath, LStrHandle* url);
QX_EXPORT MgErr zd_variable_RegisterProviderCallback(const char* key, VariableProviderProc provider);
QX_EXPORT void* zd_variable_GetUtilityInterface(void); /* UtilityInterface of controllers */

/* The settings of a variable in the bag of a project's or a library's item; 1 for a bag that a module keeps itself. The
 * first one makes a variable of them. The second one writes all of them, whichever are named. The third one brings
 * those of an older release to a version. On the UI thread. */
QX_EXPORT MgErr zd_variable_PropertyBagToVariable(void* bag, uint32_t* variable);
QX_EXPORT MgErr zd_variable_VariableToPropertyBag(uint32_t variable, void* bag, const uint32_t* names, uint32_t count);
QX_EXPORT MgErr zd_variable_MutatePropertyBag(void* bag, uint32_t version);

/* The library of network variables tells of those that controls are bound to. None is: 1. */
QX_EXPORT MgErr OnVBXDataUpdate(uint32_t binding, const void* data, const void* end);
QX_EXPORT MgErr OnVBXStatusUpdate(uint32_t binding, uint32_t status, uint32_t error);
QX_EXPORT MgErr OnVBXQualityUpdate(uint32_t binding, uint32_t quality);

/* What closed libraries ask of a value: where its plain data lie. A text is an array of bytes; null for null arguments,
 * and for an array without memory. */
QX_EXPORT void* SharedVariableRTSharedGetDataPtr(ConstQxVariantRef variant, uint32_t* bytes, uint32_t* elementBytes,
                                                 void** block);
/* The source's value as one of the target's type, which stays with one of them. 0x8BBB004B when it can't be. */
QX_EXPORT MgErr SharedVariableRTSharedConvertAndGetDataPtr(QxVariant* target, ConstQxVariantRef source, void** data,
                                                           uint32_t* bytes);

#endif
