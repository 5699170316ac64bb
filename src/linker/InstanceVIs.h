// VIs that are made from another one, their owner, and saved in its file: "Owner.vi:Instance:Name".
#pragma once

class LinkIdentity;
class QualifiedName;

bool IsInstanceVIName(const QualifiedName& name);
bool IsInstanceVIIdentity(const LinkIdentity& identity);
